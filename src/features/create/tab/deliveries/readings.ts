import type { ReplyBinding } from '../../chat/creation-delivery-decode'
import { creationReplyDeliveryOf } from '../../chat/messages/delivery-binding'
import type { BoundDelivery, ChatDisplayMessage } from '../../chat/messages/display-message'
import { deliveriesReadAs } from '../../chat/messages/read-aloud-ref'
import type { Rows } from '../../chat/messages/row-list'

/** What somebody could read at a moment. */
export interface Reading {
  readonly rows: Rows
  /** Names what was being read aloud. */
  readonly heardKey: string | null
  /** False while the call for the questions is lost: the rows may show one as open that is over, or none. */
  readonly hasQuestions: boolean
  /** The same person still looks at the same chat, and hasn't left the page since. */
  isCurrent(): boolean
}

type Question = BoundDelivery & { row: ChatDisplayMessage }

const isExplanation = ({ question }: Partial<BoundDelivery> = {}): boolean => question?.kind === 'explain_only'

const newestSeq = (rows: Rows): number => Math.max(0, ...rows.map(({ seq = 0 }) => seq))

/** Also in a reply that is still being written: it has its number from its first word on, but not all of its text. */
const isAmong = (rows: Rows, { seq, content }: ChatDisplayMessage): boolean =>
  seq !== undefined && rows.some((row) => row.seq === seq && row.content === content)

/** The server has the message and works on its reply. */
const isBeingAnswered = ({ status, voice }: ChatDisplayMessage): boolean =>
  (status?.kind === 'waiting' && !status.unconfirmedSend) || Boolean(voice?.agentProcessing && !voice.recoveryPending)

/** Only this phone has it. */
const isUnsent = ({ seq, userMessageEventId, status, voice }: ChatDisplayMessage): boolean => {
  if (seq !== undefined || userMessageEventId !== undefined) return false
  if (voice) return voice.state === 'uploading' || voice.state === 'failed'
  return status?.kind === 'not-sent' || status?.action === 'resend'
}

/** Whether something was said below a reply, typed or spoken, that the server may have. */
export function hasSaidBelow(rows: Rows, { seq }: ReplyBinding): boolean {
  const below = rows.slice(rows.findIndex((row) => row.seq === seq) + 1)
  return below.some((row) => row.role === 'user' && !isUnsent(row))
}

/**
 * The questions that can be answered, from the oldest. An explanation needs no answer. What was settled before anybody saw it can
 * still be meant, until the interviewer says something else.
 */
export function openQuestions({ rows, hasQuestions }: Reading): Question[] {
  const said = rows.filter((row) => row.role === 'assistant' && !isExplanation(creationReplyDeliveryOf(row)))
  const lastSaid = newestSeq(said)
  return (hasQuestions ? rows : []).flatMap((row) => {
    const delivery = creationReplyDeliveryOf(row)
    if (delivery?.sourceStatus !== 'current') return []
    const isUnseen = !delivery.renderedAt && !isExplanation(delivery) && row.seq === lastSaid
    return delivery.questionActive !== false || isUnseen ? { ...delivery, row } : []
  })
}

/** The newest question that is open now and could be read then; before all others the one that was being read aloud. */
export function questionAt(then: Reading, now: Reading): BoundDelivery | undefined {
  // Nobody knows how the questions stand now. As long as nothing was said since, they stand as they did.
  const isAsBefore = !now.hasQuestions && newestSeq(now.rows) <= newestSeq(then.rows)
  // What was said last may have answered all that was asked above it.
  const below = now.rows.slice(now.rows.map(isBeingAnswered).lastIndexOf(true) + 1)
  const open = openQuestions(isAsBefore ? then : now).filter(
    ({ row }) => isAmong(then.rows, row) && isAmong(below, row),
  )
  return open.find(({ row }) => deliveriesReadAs([row], then.heardKey ?? '').length > 0) ?? open.at(-1)
}
