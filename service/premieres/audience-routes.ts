/*
 * Takes what signed-in people send during an evening, an act or a danmaku, and turns it into an
 * event of that evening. Both handlers find the evening, check the body against a schema and leave
 * the rest to answerOnce, which gives back a stored answer or checks admission and runs the
 * handler's callback. The callback refuses what doesn't fit the moment or the person, and adds the
 * event.
 */
import * as v from 'valibot'
import type { premiereDanmakuReceiptSchema } from '@/features/launch/live/event-decode'
import { liveCommandSchema, type liveReceiptSchema } from '@/features/launch/live/live-commands'
import { nonEmpty } from '@/lib/decode'
import type { Person } from '../people'
import { Refusal, success, type Reply } from '../replies'
import { signedIn, type Call, type Routes } from '../router'
import { addDanmaku } from './crowd'
import { addEvent, requireEvening, type Evening } from './evening'
import { isAdmitted } from './tickets'

const P = '/api/v1/premieres/:premiereId'

/**
 * Unknown keys are refused. The first pattern wants something that isn't white space; the second
 * counts code points because of its u flag, so 40 emoji pass, and it lets no line break through.
 */
const danmakuSchema = v.strictObject({
  clientMessageId: nonEmpty,
  content: v.pipe(v.string(), v.regex(/\S/), v.regex(/^.{1,40}$/u)),
})

function requireOrder<Schema extends v.GenericSchema>(schema: Schema, body: unknown): v.InferOutput<Schema> {
  const order = v.safeParse(schema, body)
  if (!order.success) throw new Refusal(400, 'validation_error', order.issues[0].message)
  return order.output
}

/** What is sent again is the same thing, and gets the first answer: that one may have been lost. */
function answerOnce<Answer extends object>(
  evening: Evening,
  person: Person,
  clientId: string,
  take: () => Answer,
): { answer: Answer; isRepeated: boolean } {
  // Clients may use a fixed id, such as one for having been moved, so the person is part of the
  // key.
  const key = `${person.userId} ${clientId}`
  const known = evening.answers.get(key) as Answer | undefined
  // This comes before the check of admission: who was turned away after sending still gets the
  // first answer.
  if (known) return { answer: known, isRepeated: true }
  if (!isAdmitted(evening, person)) throw new Refusal(403, 'premiere_admission_required')
  const answer = take()
  // Nothing is stored when take throws, so a danmaku refused before the film can be sent again
  // with the same id.
  evening.answers.set(key, answer)
  return { answer, isRepeated: false }
}

type Command = v.InferOutput<typeof liveCommandSchema>

/** As all the others hear of it. */
function describeAct({ kind, payload }: Command, evening: Evening, { userId, name, avatarUrl }: Person) {
  if (kind === 'dominate') {
    if (userId !== evening.ownerId) throw new Refusal(403, 'forbidden')
    return { ...payload, actorLabel: '主创', occurredAt: new Date().toISOString() }
  }
  // Other kinds go out as they came, without a name.
  if (kind !== 'comment' && kind !== 'question') return payload
  return { content: payload.content, actorLabel: name, actorAvatarUrl: avatarUrl ?? null }
}

function answerAct(call: Call, person: Person) {
  const evening = requireEvening(call)
  // The id from the path comes last, so it wins over one in the body.
  const command = requireOrder(liveCommandSchema, { ...call.body, premiereId: evening.premiereId })
  const { answer } = answerOnce(evening, person, command.clientEventId, () => {
    // This may refuse, so it runs before anything is changed.
    const payload = describeAct(command, evening, person)
    // A set, so one person counts once even with several event ids.
    if (command.kind === 'moved') evening.moved.add(person.userId)
    return addEvent(evening, `premiere.${command.kind}`, payload)
  })
  return success<Reply<typeof liveReceiptSchema>>(answer)
}

function answerDanmaku(call: Call, person: Person) {
  const evening = requireEvening(call)
  const { clientMessageId, content } = requireOrder(danmakuSchema, call.body)
  const actorRole = person.userId === evening.ownerId ? 'creator' : 'audience'
  const { answer: item, isRepeated } = answerOnce(evening, person, clientMessageId, () => {
    const danmaku = addDanmaku(evening, { content, actorRole, actorDisplayName: person.name })
    if (!danmaku) throw new Refusal(409, 'premiere_film_not_running')
    return danmaku
  })
  const { danmakuId } = item
  // The mark for a repeat stays outside the stored item, which is the same each time.
  return success<Reply<typeof premiereDanmakuReceiptSchema>>({ danmakuId, item, deduplicated: isRepeated })
}

/** What people send during an evening. Everybody hears of it in the premiere's events. */
export const audienceRoutes: Routes = {
  [`POST ${P}/live-events`]: signedIn((call) => answerAct(call, call.account)),
  [`POST ${P}/danmaku`]: signedIn((call) => answerDanmaku(call, call.account)),
}
