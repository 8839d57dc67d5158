/*
 * Shows a ticket to whoever holds a proof, and lets them check in or sit down with it. Both
 * handlers take the same steps: find the evening, turn the proof into a person, then find that
 * person's ticket. Answers and refusals alike are marked as not to be stored, since they tell
 * about one person.
 */
import { randomUUID } from 'node:crypto'
import type { participantCommandSchema, participantTicketSchema } from '@/features/launch/tickets/participant-records'
import { success, type Reply } from '../replies'
import { isoTime, placeAt, requireEvening, type Evening, type Proof, type Ticket } from './evening'
import { NO_STORE, requireProof, unstored } from './participants'
import { checkIn, opensAtMs, requireTicket, seatOf, takeSeat, timeOrNull, zoneOf } from './tickets'

export const PROOF_HEADER = 'x-premiere-participant-proof'

/**
 * Shared by reading and commands, so a ticket looks the same in both answers.
 */
function describeChange({ premiereId }: Evening, ticket: Ticket, { participantId }: Proof) {
  const { ticketId, state, revision } = ticket
  return {
    ticketId,
    premiereId,
    participantId,
    state,
    revision,
    seatCode: seatOf(ticket),
    checkedInAt: timeOrNull(ticket.checkedInAtMs),
    seatedAt: timeOrNull(ticket.seatedAtMs),
  }
}

export const answerParticipantTicket = unstored((call) => {
  const evening = requireEvening(call)
  // A reading request carries the proof in a header, which keeps it out of the address; commands
  // carry it in their body.
  const proof = requireProof(evening, call.request.headers.get(PROOF_HEADER))
  // The person comes from the proof, and the query can only say which ticket is meant.
  const ticket = requireTicket(evening, { userId: proof.participantId }, call.url.searchParams.get('ticketId'))
  const startsAt = isoTime(evening.startsAtMs)
  return success<Reply<typeof participantTicketSchema>>(
    {
      ...describeChange(evening, ticket, proof),
      ownerName: proof.name,
      dramaTitle: evening.title,
      source: ticket.source,
      zone: zoneOf(ticket),
      issuedAt: isoTime(ticket.issuedAtMs),
      slotLabel: startsAt,
      startsAt,
      opensAt: isoTime(opensAtMs(evening)),
      closesAt: isoTime(placeAt(evening, Date.now()).endsAtMs),
    },
    NO_STORE,
  )
})

/**
 * Builds the handler for one of two commands; they differ in the step taken and in the receipt's
 * event.
 */
export const answerParticipantCommand = (operation: 'check_in' | 'seat') =>
  unstored((call) => {
    const evening = requireEvening(call)
    const proof = requireProof(evening, call.body.participantProof)
    const ticket = requireTicket(evening, { userId: proof.participantId }, call.body.ticketId)
    const isCheckIn = operation === 'check_in'
    // Has to come before the receipt and the description, which read revision, state and times
    // from the ticket as the command leaves it.
    if (isCheckIn) checkIn(evening, ticket, Date.now())
    else takeSeat(ticket, Date.now())
    // These ids are made for this answer alone and are not kept, so a repeated command gets
    // others.
    const receipt = {
      operationId: randomUUID(),
      eventId: randomUUID(),
      outboxId: randomUUID(),
      auditId: randomUUID(),
      committedRevision: ticket.revision,
      committedAt: isoTime(Date.now()),
      aggregateType: 'premiere' as const,
      aggregateId: `ticket:${ticket.ticketId}`,
    }
    // Just one of `checkInId` and `seatId` is set, the one that fits the event type.
    return success<Reply<typeof participantCommandSchema>>(
      {
        commandReceipt: isCheckIn
          ? { ...receipt, eventType: 'premiere.ticket.checked_in', checkInId: randomUUID(), seatId: null }
          : { ...receipt, eventType: 'premiere.ticket.seated', checkInId: null, seatId: randomUUID() },
        ticket: describeChange(evening, ticket, proof),
      },
      NO_STORE,
    )
  })
