import { randomUUID } from 'node:crypto'
import * as v from 'valibot'
import { TICKET_STATES } from '@/features/launch/wire-rules'
import { withQuery } from '@/lib/query'
import { dramas } from '../catalogue/dramas'
import { findSamplePerson } from '../people'
import { Refusal, success } from '../replies'
import type { Call, Routes } from '../router'
import { pace, sendSomething } from './crowd'
import { addEvent, beginEvening, eveningsOf, findEvening, placeAt, type Evening } from './evening'
import { participantIdOf } from './participants'
import { SPEECH_KINDS } from './speeches'
import { takeSeatAt } from './support'
import { changeTicket, ticketOf } from './tickets'

const seconds = v.pipe(v.number(), v.integer(), v.minValue(0))

const beginSchema = v.strictObject({
  kind: v.optional(v.picklist(['stage', 'stitched', 'items']), 'stage'),
  dramaId: v.optional(v.string(), 'drama-umbrella'),
  inSeconds: v.optional(v.number(), 5),
  speeches: v.optional(v.picklist(SPEECH_KINDS), 'short'),
  /** 1: the films of an evening last a minute and a half; 0.5: half of it. Speeches last as long as their words. */
  pace: v.optional(v.pipe(v.number(), v.minValue(0), v.maxValue(1)), 1),
  /** How far the tickets are that everybody has. */
  tickets: v.optional(v.picklist([...TICKET_STATES, 'none']), 'seated'),
  /** So many people have to support it before it takes place. Nobody has a ticket then. */
  threshold: v.optional(v.pipe(seconds, v.minValue(1))),
  deadlineInSeconds: v.optional(v.number(), 600),
})

const changeSchema = v.strictObject({
  premiereId: v.string(),
  /** Begins then, in place of the time that was set before. */
  inSeconds: v.optional(v.number()),
  /** Lets so much of the evening pass at once. */
  skipSeconds: v.optional(v.number()),
  /** The last clip becomes longer, also while it runs. */
  growSeconds: v.optional(v.pipe(seconds, v.multipleOf(2))),
  /** This item gets another film. */
  replaceItem: v.optional(v.string()),
  /** Events are read from a new scope afterwards. */
  restart: v.optional(v.boolean()),
  /** So many people send a flower at once. */
  flowers: v.optional(seconds),
  /** Somebody in the audience writes this. */
  comment: v.optional(v.string()),
  /** So many things an audience has sent until now, twenty a second: danmaku, flowers, comments, applause. */
  earlierEvents: v.optional(seconds),
  /** How many things an audience sends in a second, until the end or until this is 0. */
  eventsPerSecond: v.optional(v.pipe(v.number(), v.minValue(0), v.maxValue(100))),
  /** Somebody, by their name at `?as=`, who isn't checked in any more, or again. */
  turnAway: v.optional(v.string()),
  letIn: v.optional(v.string()),
  /** So many strangers support it at once. */
  supporters: v.optional(seconds),
  /** Until then it has to have found its supporters. */
  deadlineInSeconds: v.optional(v.number()),
})

const describe = (evening: Evening) => ({
  premiereId: evening.premiereId,
  kind: evening.kind,
  ...placeAt(evening, Date.now()),
  room: withQuery('/pages/launch/conference-room', { premiereId: evening.premiereId, role: 'viewer' }),
})

function requireOrder<Schema extends v.GenericSchema>(schema: Schema, body: unknown): v.InferOutput<Schema> {
  const order = v.safeParse(schema, body)
  if (!order.success) throw new Refusal(400, 'validation_error', order.issues[0].message)
  return order.output
}

function change(evening: Evening, order: v.InferOutput<typeof changeSchema>): void {
  const { inSeconds, skipSeconds = 0, growSeconds, replaceItem, restart, turnAway, letIn } = order
  const { flowers = 0, earlierEvents = 0, eventsPerSecond, comment } = order
  if (inSeconds !== undefined) evening.startsAtMs = Date.now() + inSeconds * 1000
  evening.startsAtMs -= skipSeconds * 1000
  const lastClip = evening.items.filter(({ type }) => type === 'episode_clip').at(-1)
  if (growSeconds && lastClip) revise(evening, lastClip.programItemId, { growSeconds })
  if (replaceItem) revise(evening, replaceItem, { isReplaced: true })
  if (restart) evening.scope += 1
  for (let count = 0; count < flowers; count += 1) addEvent(evening, 'premiere.flower', {})
  if (comment) addEvent(evening, 'premiere.comment', { content: comment, actorLabel: '小满', actorAvatarUrl: null })
  for (let left = earlierEvents; left > 0; left -= 1) sendSomething(evening, left * 50)
  if (eventsPerSecond !== undefined) pace(evening, eventsPerSecond)
  if (turnAway) changeTicket(evening, requireId(turnAway), 'issued')
  if (letIn) changeTicket(evening, requireId(letIn), 'seated')
  for (let left = order.supporters ?? 0; left > 0; left -= 1) takeSeatAt(evening, randomUUID())
  if (order.deadlineInSeconds !== undefined && evening.gathering) {
    evening.gathering.deadlineAtMs = Date.now() + order.deadlineInSeconds * 1000
  }
}

function requireId(signInName: string): string {
  const person = findSamplePerson(signInName)
  if (!person) throw new Refusal(404, 'user_not_found')
  return person.userId
}

function revise(evening: Evening, itemId: string, { growSeconds = 0, isReplaced = false }): void {
  evening.items = evening.items.map((item) => {
    if (item.programItemId !== itemId) return item
    const changed = { durationSeconds: item.durationSeconds + growSeconds, revision: item.revision + 1 }
    if (!isReplaced || !item.mediaGeneration) return { ...item, ...changed }
    return { ...item, ...changed, mediaGeneration: item.mediaGeneration + 1 }
  })
  evening.programRevision += 1
}

/** Where the ticket of a phone number opens, also without an account. */
function answerTicketPage({ world, url }: Call): Response {
  const evening = findEvening(world, url.searchParams.get('premiereId') ?? '')
  const userId = participantIdOf(world, url.searchParams.get('phone') ?? '')
  const ticket = evening && ticketOf(evening, { userId })
  if (!ticket) throw new Refusal(404, 'ticket_not_found')
  const { ticketId } = ticket
  return success({ page: withQuery('/pages/launch/conference-lobby', { premiereId: evening.premiereId, ticketId }) })
}

/** `POST` without an id begins an evening; with one it changes what is under way. */
export const premiereTools: Routes = {
  'GET /dev/premieres': ({ world }) => success([...eveningsOf(world).values()].map(describe)),

  'GET /dev/premiere-ticket': answerTicketPage,

  'POST /dev/premieres': ({ world, body }) => {
    if (body.premiereId === undefined) {
      const { dramaId, inSeconds, tickets, speeches, threshold, deadlineInSeconds, ...order } = requireOrder(
        beginSchema,
        body,
      )
      const drama = dramas.find(({ releaseId }) => releaseId === dramaId)
      if (!drama) throw new Refusal(404, 'release_not_found')
      const startsAtMs = Date.now() + inSeconds * 1000
      const begin = { ...order, drama, startsAtMs, speechKind: speeches }
      if (!threshold) return success(describe(beginEvening(world, { ...begin, firstTicketState: tickets })))
      const gathering = { threshold, deadlineAtMs: Date.now() + deadlineInSeconds * 1000 }
      return success(describe(beginEvening(world, { ...begin, firstTicketState: 'none', gathering })))
    }
    const order = requireOrder(changeSchema, body)
    const evening = findEvening(world, order.premiereId)
    if (!evening) throw new Refusal(404, 'premiere_not_found')
    change(evening, order)
    return success(describe(evening))
  },
}
