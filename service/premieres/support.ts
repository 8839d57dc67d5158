import { Refusal } from '../replies'
import { placeAt, supporterCountOf, ticketsOfGuests, type Evening } from './evening'
import { issueTicket } from './tickets'

/**
 * People who come while a premiere still gathers supporters are counted as such. Everybody gets their seat at once, and only one.
 */
export function takeSeatAt(evening: Evening, personId: string) {
  const { state } = placeAt(evening, Date.now())
  if (state === 'cancelled') throw new Refusal(409, 'cutoff_passed', '助力已截止，这场首映礼没有成行')
  if (state !== 'booking' && state !== 'scheduled') throw new Refusal(409, 'slot_started', '首映已开始，不能再预约')
  const isKnown = evening.tickets.has(personId)
  const { ticketId } = issueTicket(evening, personId, 'issued', state === 'booking' ? 'assist' : 'reservation')
  const [reservationCount, revision] = [ticketsOfGuests(evening).length, evening.tickets.size]
  return { ticketId, isKnown, state, assistCount: supporterCountOf(evening), reservationCount, revision }
}
