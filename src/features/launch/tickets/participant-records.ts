/*
 * Describes the answers about participants and checks them at run time; the exported types are
 * derived from the schemas, so both change together. Challenge and proof share the scopes, and the
 * full ticket and the ticket in a command answer share their changing fields and
 * `readTicketState`. Checks that span several fields follow the object in a pipe and therefore see
 * only fields that have passed on their own.
 */
import * as v from 'valibot'
import { isZonedInstant } from '@/lib/date-time'
import { positiveInteger, wholeNumber } from '@/lib/decode'
import { readTicketState, strictText } from '../wire-rules'

/** Kept as it was sent. */
const instantText = v.pipe(
  strictText,
  v.check((text) => /^\d{4}-\d\d-\d\dT/.test(text) && isZonedInstant(text)),
)
const revision = positiveInteger

/** To take part needs the invitation; a ticket can be read with the phone number alone. */
const SCOPES = ['participate', 'ticket'] as const
export type ProofScope = (typeof SCOPES)[number]

export const otpChallengeSchema = v.object({
  challengeId: strictText,
  premiereId: strictText,
  scope: v.picklist(SCOPES),
  expiresAt: instantText,
})
export type OtpChallenge = Readonly<v.InferOutput<typeof otpChallengeSchema>>

export const participantProofSchema = v.object({
  premiereId: strictText,
  participantId: strictText,
  scope: v.picklist(SCOPES),
  /** Says who somebody is without an account. It lives in memory only. */
  participantProof: strictText,
  expiresAt: instantText,
})
export type ParticipantProof = Readonly<v.InferOutput<typeof participantProofSchema>>

/**
 * Mode and state must agree both ways: `reserve_only` with `scheduled` passes, since both
 * comparisons are false, while `reserve_only` with `booking` fails.
 */
export const participationSchema = v.pipe(
  v.object({
    premiereId: strictText,
    participantId: strictText,
    reservationId: strictText,
    ticketId: strictText,
    actionMode: v.picklist(['reserve_and_assist', 'reserve_only']),
    state: v.picklist(['booking', 'scheduled']),
    assistCount: wholeNumber,
    reservationCount: wholeNumber,
    revision,
    /** The server knew this participation already and counted nothing new. */
    deduplicated: v.boolean(),
  }),
  // Only a premiere that still gathers supporters counts one.
  v.check(({ actionMode, state }) => (actionMode === 'reserve_and_assist') === (state === 'booking')),
)
export type ParticipationReceipt = Readonly<v.InferOutput<typeof participationSchema>>

/**
 * `state` is any string at this point. Both users of these fields must pipe the object through
 * `readTicketState`, which takes the whole ticket.
 */
const changingFields = {
  ticketId: strictText,
  premiereId: strictText,
  participantId: strictText,
  state: v.string(),
  revision,
  checkedInAt: v.nullable(instantText),
  seatedAt: v.nullable(instantText),
  seatCode: strictText,
}

export const participantTicketSchema = v.pipe(
  v.object({
    ...changingFields,
    ownerName: strictText,
    dramaTitle: strictText,
    source: v.picklist(['assist', 'reservation']),
    zone: strictText,
    issuedAt: instantText,
    slotLabel: instantText,
    startsAt: instantText,
    opensAt: instantText,
    closesAt: instantText,
  }),
  v.transform(readTicketState),
)
export type ParticipantTicket = Readonly<v.InferOutput<typeof participantTicketSchema>>

const receiptFields = {
  operationId: strictText,
  eventId: strictText,
  outboxId: strictText,
  auditId: strictText,
  committedRevision: revision,
  committedAt: instantText,
  aggregateType: v.literal('premiere'),
  aggregateId: strictText,
}
/**
 * `eventType` selects the shape. A check-in needs text in `checkInId` and an explicit null in
 * `seatId`; for a seating it is the other way round. A receipt with both ids, or with one key left
 * out, fails.
 */
const commandReceiptSchema = v.variant('eventType', [
  v.object({
    ...receiptFields,
    eventType: v.literal('premiere.ticket.checked_in'),
    checkInId: strictText,
    seatId: v.null(),
  }),
  v.object({
    ...receiptFields,
    eventType: v.literal('premiere.ticket.seated'),
    checkInId: v.null(),
    seatId: strictText,
  }),
])

/**
 * Ties the receipt to the ticket beside it: ticket `t-1` needs the aggregate id `ticket:t-1`. The
 * check runs on the transformed ticket, so the transform has to keep `ticketId`.
 */
export const participantCommandSchema = v.pipe(
  v.object({
    commandReceipt: commandReceiptSchema,
    ticket: v.pipe(v.object(changingFields), v.transform(readTicketState)),
  }),
  v.check(({ commandReceipt, ticket }) => commandReceipt.aggregateId === `ticket:${ticket.ticketId}`),
)
export type ParticipantTicketCommandResult = Readonly<v.InferOutput<typeof participantCommandSchema>>
