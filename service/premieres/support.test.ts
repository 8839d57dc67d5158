// @vitest-environment node
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { dramas } from '../catalogue/dramas'
import { createWorld } from '../world'
import { beginEvening, placeAt } from './evening'
import { takeSeatAt } from './support'
import { checkIn, guestIdOf, ticketOf } from './tickets'

// Only Date is faked. Each test starts at the same moment and moves the clock by hand, while real
// timers keep working.
beforeEach(() => vi.useFakeTimers({ toFake: ['Date'], now: Date.parse('2026-12-24T12:00:00Z') }))
afterEach(() => vi.useRealTimers())

const MINUTE_MS = 60_000

/**
 * An evening that gathers supporters for five minutes and would start after ten, which leaves room
 * to look at it between the two.
 */
function gather(threshold: number) {
  const [drama] = dramas
  if (!drama) throw new Error('no drama')
  const [startsAtMs, deadlineAtMs] = [Date.now() + 10 * MINUTE_MS, Date.now() + 5 * MINUTE_MS]
  const begin = { drama, kind: 'stage', speechKind: 'short', firstTicketState: 'none', pace: 1 } as const
  return beginEvening(createWorld(), { ...begin, startsAtMs, gathering: { threshold, deadlineAtMs } })
}

it('takes place once enough persons support it, however often each of them does', () => {
  const evening = gather(2)
  // The state in each answer is the one before that seat was given. So "b" completes the two
  // supporters but still reads "booking", and "c" is the first to find the evening scheduled and
  // no longer adds to the supporters.
  const seats = ['a', 'a', 'b', 'c'].map((personId) => takeSeatAt(evening, personId))
  expect(seats.map(({ state, assistCount, isKnown }) => [state, assistCount, isKnown])).toEqual([
    ['booking', 1, false],
    ['booking', 1, true],
    ['booking', 2, false],
    ['scheduled', 2, false],
  ])
  // Past the deadline, but still before the start.
  vi.setSystemTime(Date.now() + 6 * MINUTE_MS)
  expect(placeAt(evening, Date.now()).state).toBe('scheduled')
})

it('is cancelled without them, and takes nobody any more', () => {
  const evening = gather(2)
  takeSeatAt(evening, 'a')
  // Exactly at the deadline, which already counts as missed.
  vi.setSystemTime(Date.now() + 5 * MINUTE_MS)
  expect(placeAt(evening, Date.now()).state).toBe('cancelled')
  expect(() => takeSeatAt(evening, 'b')).toThrow('助力已截止')
  const ticket = ticketOf(evening, { userId: 'a' })
  // Without a ticket nothing would be thrown, and the test would fail as it should.
  expect(() => ticket && checkIn(evening, ticket, Date.now())).toThrow('首映礼已经取消')
})

it('gives a friend who signs in later the ticket that their number has won, and no second one', () => {
  const evening = gather(3)
  const phone = '13900020001'
  const { ticketId } = takeSeatAt(evening, guestIdOf(phone))
  // Has to come before the next line: this lookup knows the phone number and ties the ticket to
  // the account, while takeSeatAt is given the account's id alone.
  expect(ticketOf(evening, { userId: 'friend', phone })?.ticketId).toBe(ticketId)
  expect(takeSeatAt(evening, 'friend')).toMatchObject({ ticketId, isKnown: true, assistCount: 1 })
})

it('counts no author among those who support their own premiere', () => {
  // With a threshold of one, an author who counted would bring about the premiere alone.
  const evening = gather(1)
  expect(takeSeatAt(evening, evening.ownerId)).toMatchObject({ state: 'booking', assistCount: 0, reservationCount: 0 })
  expect(placeAt(evening, Date.now()).state).toBe('booking')
})
