/*
 * Answers requests about a premiere's public page and a viewer's ticket: showing it, telling the
 * next step, checking in and taking a seat. Reading a ticket and both commands exist in two forms,
 * for signed-in accounts and for participants who bring a proof, and a small switch picks the
 * handler for each call. Handlers find the evening first and then the ticket in it, and the
 * describing functions turn both into the records of the answer. Of those for accounts, only the
 * commands are meant to change a ticket.
 */
import { randomUUID } from 'node:crypto'
import type {
  premiereEntrySchema,
  publicDetailSchema,
  ticketCommandSchema,
  premiereTicketSchema,
  TicketOperation,
} from '@/features/launch/tickets/entry-records'
import { dramaAssetIdOf } from '../creation/dramas/finished-drama'
import { stillAddress } from '../catalogue/cards'
import type { Person } from '../people'
import { success, type Reply } from '../replies'
import { findSession } from '../sessions'
import { signedIn, type Call, type Handler, type Routes } from '../router'
import { isoTime, placeAt, requireEvening, type Evening, type Ticket } from './evening'
import { answerParticipantCommand, answerParticipantTicket, PROOF_HEADER } from './participant-tickets'
import { checkIn, nextStep, opensAtMs, requireTicket, seatOf, takeSeat, ticketOf, timeOrNull, zoneOf } from './tickets'

const P = '/api/v1/premieres/:premiereId'

/**
 * Pads to four digits and cuts nothing: 7 becomes NO.0007 and 12345 becomes NO.12345.
 */
export const ticketNumberOf = ({ number }: Ticket): string => `NO.${String(number).padStart(4, '0')}`

/**
 * The part of a ticket that commands can change, used both in their answers and in the full
 * ticket, so the two can't drift apart.
 */
function describeChange({ premiereId }: Evening, ticket: Ticket) {
  const { ticketId, state, revision } = ticket
  return {
    ticketId,
    premiereId,
    state,
    revision,
    displayTicketNo: ticketNumberOf(ticket),
    seatCode: seatOf(ticket),
    checkedInAt: timeOrNull(ticket.checkedInAtMs),
    seatedAt: timeOrNull(ticket.seatedAtMs),
  }
}

function describeTicket(evening: Evening, ticket: Ticket, { name }: Person): Reply<typeof premiereTicketSchema> {
  const startsAt = isoTime(evening.startsAtMs)
  return {
    ...describeChange(evening, ticket),
    ownerName: name,
    dramaTitle: evening.title,
    source: ticket.source,
    zone: zoneOf(ticket),
    issuedAt: isoTime(ticket.issuedAtMs),
    slotLabel: startsAt,
    startsAt,
    opensAt: isoTime(opensAtMs(evening)),
    closesAt: isoTime(placeAt(evening, Date.now()).endsAtMs),
  }
}

function describeEntry(evening: Evening, ticket: Ticket): Reply<typeof premiereEntrySchema> {
  // One time for state and next step, so that the answer can't mix the moments before and after a
  // change.
  const nowMs = Date.now()
  const { state, endsAtMs } = placeAt(evening, nowMs)
  const { premiereId, title, startsAtMs } = evening
  return {
    premiereId,
    title,
    ticketId: ticket.ticketId,
    displayTicketNo: ticketNumberOf(ticket),
    startsAt: isoTime(startsAtMs),
    premiereState: state,
    ticketState: ticket.state,
    checkInOpensAt: isoTime(opensAtMs(evening)),
    checkInClosesAt: isoTime(endsAtMs),
    ...nextStep(evening, ticket, nowMs),
    correlationId: randomUUID(),
  }
}

/**
 * Needs a text for each state an evening can have, as it is indexed by the state directly.
 */
const STATUS_TEXTS = {
  booking: '筹备中',
  scheduled: '即将首映',
  live: '首映中',
  ended: '首映已结束',
  cancelled: '已取消',
}

/**
 * For people without a ticket. Whoever holds one gets the label of their next step instead.
 */
const OTHER_LABELS = { detail: '查看详情', unavailable: '首映已开始，预约已截止', reserve: '预约观礼' }

function describeDetail(evening: Evening, person: Person | undefined): Reply<typeof publicDetailSchema> {
  const nowMs = Date.now()
  const { premiereId, drama, title, startsAtMs } = evening
  const { state } = placeAt(evening, nowMs)
  // Stays undefined for callers who aren't signed in, and so does the step, which leads to the
  // general action below.
  const ticket = person && ticketOf(evening, person)
  const step = ticket && nextStep(evening, ticket, nowMs)
  // Once the evening is over or cancelled there is only the detail to see, and while it is live
  // reservations are closed. In the two states before that, "booking" and "scheduled", one can
  // reserve.
  const other = state === 'ended' || state === 'cancelled' ? 'detail' : state === 'live' ? 'unavailable' : 'reserve'
  return {
    premiereId,
    dramaId: dramaAssetIdOf(drama),
    title,
    coverUrl: stillAddress(drama.cover),
    coverMediaId: drama.cover,
    summary: drama.subtitle,
    startsAt: isoTime(startsAtMs),
    state,
    publicStatusText: STATUS_TEXTS[state],
    viewerEntryAction: step?.entryAction ?? other,
    viewerEntryLabel: step?.entryLabel ?? OTHER_LABELS[other],
    replayReleaseId: null,
  }
}

function runCommand(operation: TicketOperation, call: Call & { account: Person }): Response {
  const evening = requireEvening(call)
  // Looked up before anything changes, so a call without a fitting ticket leaves the evening as it
  // was.
  const ticket = requireTicket(evening, call.account, call.body.ticketId)
  const nowMs = Date.now()
  if (operation === 'check_in') checkIn(evening, ticket, nowMs)
  else takeSeat(ticket, nowMs)
  // The time written on the ticket takes precedence, and this call's clock stands in only where
  // the ticket has none. It is read after the command, which is what sets it.
  const committedAtMs = (operation === 'check_in' ? ticket.checkedInAtMs : ticket.seatedAtMs) ?? nowMs
  return success<Reply<typeof ticketCommandSchema>>({
    commandReceipt: {
      correlationId: randomUUID(),
      operation,
      committedRevision: ticket.revision,
      committedAt: isoTime(committedAtMs),
    },
    ticket: describeChange(evening, ticket),
  })
}

const answerTicket = signedIn((call) => {
  const evening = requireEvening(call)
  const ticket = requireTicket(evening, call.account, call.url.searchParams.get('ticketId'))
  const inviterName = call.world.accounts.get(evening.ownerId)?.name ?? ''
  // Header values can't carry Chinese signs, so the name is percent-encoded and the client has to
  // decode it.
  const headers = { 'X-Premiere-Inviter-Name': encodeURIComponent(inviterName) }
  return success(describeTicket(evening, ticket, call.account), headers)
})

function answerCommand(operation: TicketOperation): Handler {
  // Both handlers are made once when the routes are set up, and each call only chooses between
  // them.
  const [answerParticipant, answerAccount] = [
    answerParticipantCommand(operation),
    signedIn((call) => runCommand(operation, call)),
  ]
  // A proof in the body decides, even if the caller is signed in as well.
  return (call) => (call.body.participantProof ? answerParticipant : answerAccount)(call)
}

export const ticketRoutes: Routes = {
  [`GET ${P}/public-detail`]: (call) => {
    const userId = findSession(call.world, call.request)?.userId ?? ''
    return Response.json(describeDetail(requireEvening(call), call.world.accounts.get(userId)))
  },

  // Here the proof comes in a header, as a GET request has no body to carry it.
  [`GET ${P}/ticket`]: (call) =>
    call.request.headers.has(PROOF_HEADER) ? answerParticipantTicket(call) : answerTicket(call),

  [`POST ${P}/ticket/entry`]: signedIn((call) => {
    const evening = requireEvening(call)
    return Response.json(describeEntry(evening, requireTicket(evening, call.account, call.body.ticketId)))
  }),

  [`POST ${P}/ticket/check-in`]: answerCommand('check_in'),
  [`POST ${P}/ticket/seat`]: answerCommand('seat'),
}
