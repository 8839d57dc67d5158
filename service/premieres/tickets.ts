import { createHash } from 'node:crypto'
import type { TicketState } from '@/features/launch/wire-rules'
import type { Person } from '../people'
import { Refusal } from '../replies'
import { isoTime, placeAt, type Evening, type Ticket } from './evening'

/** Doors open half an hour before the film. */
const OPENS_BEFORE_MS = 30 * 60_000
/** Rows have letters, but none that looks like a number. */
const ROWS = 'ABCDEFGHJK'
const SEATS_IN_A_ROW = 20

export const opensAtMs = ({ startsAtMs }: Evening): number => startsAtMs - OPENS_BEFORE_MS
export const timeOrNull = (ms: number | undefined): string | null => (ms === undefined ? null : isoTime(ms))
export const zoneOf = ({ source }: Ticket): string => (source === 'assist' ? '亲友席' : '观众席')
export const seatOf = ({ number }: Ticket): string =>
  `${ROWS[Math.floor((number - 1) / SEATS_IN_A_ROW) % ROWS.length]}${String(((number - 1) % SEATS_IN_A_ROW) + 1).padStart(2, '0')}`

/** People without an account are known by their number. */
export const guestIdOf = (phone: string): string => createHash('sha256').update(phone).digest('hex').slice(0, 24)

/** People read it, too: all numbers of one premiere begin alike. */
function ticketIdOf({ premiereId }: Evening, number: number): string {
  const start = createHash('sha256').update(premiereId).digest().readUInt32BE() % 1_000_000
  return String(start).padStart(6, '0') + String(number).padStart(4, '0')
}

/** What somebody has won with their number is theirs when they sign in. */
export function claimTicket({ tickets }: Evening, { userId, phone }: Pick<Person, 'userId' | 'phone'>): void {
  const ticket = tickets.get(guestIdOf(phone))
  if (!ticket || tickets.has(userId)) return
  tickets.delete(ticket.userId)
  tickets.set(userId, Object.assign(ticket, { userId }))
}

/** Where every guest has a ticket from the start, the author has one, too; else as soon as the date is locked. */
function issueAuthorsTicket(evening: Evening): Ticket | undefined {
  const { ownerId, firstTicketState } = evening
  const isLocked = !['booking', 'cancelled'].includes(placeAt(evening, Date.now()).state)
  const state = firstTicketState === 'none' ? 'issued' : firstTicketState
  return isLocked ? issueTicket(evening, ownerId, state, 'reservation') : undefined
}

/** Everybody has a ticket for an evening, unless it has begun without any: then only the author and who asks for one. */
export function ticketOf(
  evening: Evening,
  { userId, phone }: Pick<Person, 'userId'> & Partial<Person>,
): Ticket | undefined {
  const { tickets, firstTicketState: state, ownerId } = evening
  if (phone) claimTicket(evening, { userId, phone })
  const known = tickets.get(userId)
  if (known) return known
  if (userId === ownerId) return issueAuthorsTicket(evening)
  return state === 'none' ? undefined : issueTicket(evening, userId, state)
}

/** One for each person, however often they ask. */
export function issueTicket(evening: Evening, userId: string, state: TicketState, source?: Ticket['source']): Ticket {
  const { tickets, startsAtMs } = evening
  const known = tickets.get(userId)
  if (known) return known
  const number = tickets.size + 1
  const ticket: Ticket = {
    ticketId: ticketIdOf(evening, number),
    userId,
    number,
    state,
    revision: 1,
    source: source ?? (number % 2 ? 'assist' : 'reservation'),
    issuedAtMs: startsAtMs - 24 * 3_600_000,
    ...(state !== 'issued' && { checkedInAtMs: opensAtMs(evening) }),
    ...(state === 'seated' && { seatedAtMs: opensAtMs(evening) }),
  }
  tickets.set(userId, ticket)
  return ticket
}

export function requireTicket(
  evening: Evening,
  person: Pick<Person, 'userId'> & Partial<Person>,
  ticketId: unknown,
): Ticket {
  const ticket = ticketOf(evening, person)
  if (!ticket || ticket.ticketId !== ticketId) throw new Refusal(404, 'ticket_not_found', '没有找到这张票')
  return ticket
}

/** Guests in the hall, and the author. */
export function isAdmitted(evening: Evening, person: Person): boolean {
  const state = ticketOf(evening, person)?.state
  return person.userId === evening.ownerId || state === 'checked_in' || state === 'seated'
}

/** Twice is the same as once. */
export function checkIn(evening: Evening, ticket: Ticket, nowMs: number): void {
  if (ticket.state !== 'issued') return
  const { state } = placeAt(evening, nowMs)
  if (state === 'cancelled') throw new Refusal(409, 'check_in_closed', '首映礼已经取消')
  if (state === 'ended') throw new Refusal(409, 'check_in_closed', '检票已经结束')
  if (nowMs < opensAtMs(evening)) throw new Refusal(409, 'check_in_not_open', '还没有到检票时间')
  Object.assign(ticket, { state: 'checked_in', checkedInAtMs: nowMs, revision: ticket.revision + 1 })
}

export function takeSeat(ticket: Ticket, nowMs: number): void {
  if (ticket.state === 'seated') return
  if (ticket.state === 'issued') throw new Refusal(409, 'ticket_not_checked_in', '请先检票')
  Object.assign(ticket, { state: 'seated', seatedAtMs: nowMs, revision: ticket.revision + 1 })
}

/** What a ticket's holder may do now, and where a visit that was broken off goes on. */
export function nextStep(evening: Evening, ticket: Ticket, nowMs: number) {
  const { state } = placeAt(evening, nowMs)
  if (state === 'ended' || state === 'cancelled') {
    return { entryAction: 'detail', entryLabel: '查看详情', resumeTarget: 'detail' } as const
  }
  if (ticket.state !== 'issued') {
    const resumeTarget = ticket.state === 'seated' && state === 'live' ? 'theater' : 'lobby'
    return { entryAction: 'enter', entryLabel: '进入放映厅', resumeTarget } as const
  }
  if (nowMs < opensAtMs(evening)) {
    return { entryAction: 'unavailable', entryLabel: '等待检票', resumeTarget: 'detail' } as const
  }
  return { entryAction: 'check_in', entryLabel: '检票入场', resumeTarget: 'lobby' } as const
}

/** Lets somebody in, or turns them away, at any time. */
export function changeTicket(evening: Evening, userId: string, state: TicketState): void {
  const ticket = ticketOf(evening, { userId })
  if (ticket) Object.assign(ticket, { state, revision: ticket.revision + 1 })
}
