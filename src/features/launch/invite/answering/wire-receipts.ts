/*
 * Decodes the server's receipts for a support, a reservation or a step of a ticket, and gives null
 * unless the receipt can be tied to what was asked. Each goes through decodeReceipt, which checks
 * the shape, the request id and the match with the expected premiere and person. The ticket's
 * receipt must also pass checks of its own on state, time and owner.
 */
import * as v from 'valibot'
import { decodeOrNull, filled, positiveInteger, wholeNumber } from '@/lib/decode'
import { PREMIERE_STATES } from '../../wire-rules'

/**
 * What the server says of an answer to an invitation. It counts only for the premiere and the person that were asked for.
 */
interface Expected {
  premiereId: string
  /** Empty for a guest who isn't known yet. */
  participantId: string
}

const revision = positiveInteger
const common = {
  premiereId: filled,
  participantId: filled,
  state: v.picklist(['draft', ...PREMIERE_STATES]),
  revision,
}

const assistSchema = v.object({ ...common, assistCount: wholeNumber, deduplicated: v.boolean() })
const reservationSchema = v.object({ ...common, reservationId: filled, reservationCount: wholeNumber })
/**
 * Both times are left unchecked here, so a malformed time of the step that was not asked for does
 * not spoil the receipt. The one that matters is checked afterwards.
 */
const commandSchema = v.object({
  ticketId: filled,
  premiereId: filled,
  participantId: filled,
  seatCode: filled,
  revision,
  state: v.picklist(['checked_in', 'seated']),
  checkedInAt: v.optional(v.unknown()),
  seatedAt: v.optional(v.unknown()),
})

export type SupportAssistReceipt = v.InferOutput<typeof assistSchema> & { correlationId: string }
export type WatchReservationReceipt = v.InferOutput<typeof reservationSchema> & { correlationId: string }

/**
 * The premiere has to match in every case. A blank wanted person matches whoever the receipt
 * names.
 */
const isExpected = (found: Expected, wanted: Expected): boolean =>
  found.premiereId === wanted.premiereId &&
  (!wanted.participantId.trim() || found.participantId === wanted.participantId)

/**
 * The constraint guarantees the two ids that are compared, while the type parameter keeps the
 * other fields of each schema in the result.
 */
function decodeReceipt<Schema extends v.GenericSchema<unknown, Expected>>(
  schema: Schema,
  data: unknown,
  requestId: string,
  expected: Expected,
) {
  const receipt = decodeOrNull(schema, data)
  // ' request-1 ' becomes 'request-1'. An id of spaces becomes empty and makes the whole receipt
  // null.
  const correlationId = requestId.trim()
  return receipt && correlationId && isExpected(receipt, expected) ? { ...receipt, correlationId } : null
}

export const decodeSupportAssistWireReceipt = (
  data: unknown,
  requestId: string,
  expected: Expected,
): SupportAssistReceipt | null => decodeReceipt(assistSchema, data, requestId, expected)

export const decodeWatchReservationWireReceipt = (
  data: unknown,
  requestId: string,
  expected: Expected,
): WatchReservationReceipt | null => decodeReceipt(reservationSchema, data, requestId, expected)

export interface TicketCommandWireReceipt {
  kind: 'checked_in' | 'seated'
  ticketId: string
  premiereId: string
  ownerId: string
  seatCode: string
  state: 'checked_in' | 'seated'
  revision: number
  occurredAt: string
  correlationId: string
}

export function decodeTicketCommandWireReceipt(
  data: unknown,
  requestId: string,
  { kind, ...expected }: { kind: 'checked_in' | 'seated'; premiereId: string; ownerId: string },
): TicketCommandWireReceipt | null {
  // The owner is passed under the name participantId, which is the field that gets compared.
  const ticket = decodeReceipt(commandSchema, data, requestId, { ...expected, participantId: expected.ownerId })
  // If there is no ticket, undefined is decoded here, and the next line returns null.
  const occurredAt = decodeOrNull(filled, kind === 'checked_in' ? ticket?.checkedInAt : ticket?.seatedAt)
  // A blank owner is refused here because the comparison above would have let it match anybody. A
  // ticket that is 'checked_in' gives null when 'seated' was asked for, whatever times it carries.
  if (ticket?.state !== kind || occurredAt === null || !expected.ownerId.trim()) return null
  const { ticketId, premiereId, participantId: ownerId, seatCode, revision: ticketRevision, correlationId } = ticket
  return {
    kind,
    ticketId,
    premiereId,
    ownerId,
    seatCode,
    state: kind,
    revision: ticketRevision,
    occurredAt,
    correlationId,
  }
}
