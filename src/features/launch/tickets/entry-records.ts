import * as v from 'valibot'
import { wordOr } from '@/lib/decode'
import {
  ENTRY_ACTIONS,
  readTicketState,
  strictId,
  strictInstant,
  strictRevision,
  strictText,
  toldEntryAction,
  toldPremiereState,
  toldTicketState,
} from '../wire-rules'

/** One ticket of one premiere. */
export interface TicketLocator {
  premiereId: string
  ticketId: string
}
export const isSameTicket = (found: TicketLocator, wanted: TicketLocator): boolean =>
  found.premiereId === wanted.premiereId && found.ticketId === wanted.ticketId

export const premiereEntrySchema = v.object({
  premiereId: strictId,
  ticketId: strictId,
  displayTicketNo: strictText,
  title: strictText,
  startsAt: strictInstant,
  premiereState: toldPremiereState,
  ticketState: toldTicketState,
  checkInOpensAt: strictInstant,
  checkInClosesAt: strictInstant,
  entryAction: toldEntryAction,
  entryLabel: strictText,
  /** Where a visit that was broken off goes on. */
  resumeTarget: wordOr(['detail', 'lobby', 'theater', 'replay', 'none'], 'detail'),
  correlationId: strictId,
})
/** What a tap on a ticket does now. */
export type PremiereEntry = Readonly<v.InferOutput<typeof premiereEntrySchema>>

export const publicDetailSchema = v.pipe(
  v.object({
    premiereId: strictId,
    dramaId: strictId,
    title: strictText,
    coverUrl: v.nullable(strictText),
    coverMediaId: v.nullable(strictId),
    summary: v.nullable(strictText),
    startsAt: strictInstant,
    state: toldPremiereState,
    publicStatusText: strictText,
    viewerEntryAction: wordOr(['reserve', ...ENTRY_ACTIONS], 'detail'),
    viewerEntryLabel: strictText,
    /** The release that plays the replay. */
    replayReleaseId: v.nullable(strictId),
  }),
  v.check(({ viewerEntryAction, replayReleaseId }) => viewerEntryAction !== 'replay' || replayReleaseId !== null),
)
/** What anybody may see of a premiere. */
export type PremierePublicDetail = Readonly<v.InferOutput<typeof publicDetailSchema>>

const changingFields = {
  ticketId: strictId,
  premiereId: strictId,
  displayTicketNo: strictText,
  seatCode: strictText,
  state: v.string(),
  checkedInAt: v.nullable(strictInstant),
  seatedAt: v.nullable(strictInstant),
  revision: strictRevision,
}

export const premiereTicketSchema = v.pipe(
  v.object({
    ...changingFields,
    ownerName: strictText,
    dramaTitle: strictText,
    /** `assist`: for supporting the premiere; `reservation`: for reserving a seat. */
    source: v.picklist(['assist', 'reservation']),
    zone: strictText,
    issuedAt: strictInstant,
    slotLabel: strictText,
    startsAt: strictInstant,
    opensAt: strictInstant,
    closesAt: strictInstant,
  }),
  v.transform(readTicketState),
)
export interface PremiereTicket extends Readonly<v.InferOutput<typeof premiereTicketSchema>> {
  /** The id of the request that was answered with it. */
  readonly correlationId: string
  readonly inviterName?: string
}

const TICKET_OPERATIONS = ['check_in', 'seat'] as const
export type TicketOperation = (typeof TICKET_OPERATIONS)[number]

export const ticketCommandSchema = v.object({
  commandReceipt: v.object({
    correlationId: strictId,
    operation: v.picklist(TICKET_OPERATIONS),
    committedRevision: strictRevision,
    committedAt: strictInstant,
  }),
  /** What a command may have changed; the rest of the ticket stays. */
  ticket: v.pipe(v.object(changingFields), v.transform(readTicketState)),
})
export type TicketCommandResult = Readonly<v.InferOutput<typeof ticketCommandSchema>>
