/*
 * Checks which replies decodePremiereHub takes and what it hands on. Each case starts from empty
 * sections and replaces or adds a single one, so that one rule at a time decides the outcome.
 */
import { expect, it } from 'vitest'
import { decodePremiereHub, emptyPremiereHubSections } from './premiere-hub-records'

const times = { startsAt: '2026-07-25T12:00:00.5Z', checkInOpensAt: '2026-07-25T11:30:00Z' }
const ticket = {
  premiereId: 'rain-1',
  ticketId: 't-1',
  displayTicketNo: 'A-1',
  title: '伞下',
  premiereState: 'live',
  ticketState: 'issued',
  entryAction: 'check_in',
  entryLabel: '检票',
  checkInClosesAt: '2026-07-25T13:00:00Z',
  ...times,
}
/**
 * A Date holds only milliseconds and would cut this to .123, so the cursor must come back as the
 * same text.
 */
const cursor = { afterStartsAt: '2026-07-25T12:00:00.123456Z', afterPremiereId: 'rain-1' }
const tickets = { items: [ticket], hasMore: true, total: 6, nextCursor: cursor }
/**
 * These add up to 6, which fits the total of 6 above. The case with a total of 5 is refused, as 6
 * is more than 5.
 */
const counts = { screening: 1, pending: 2, ended: 3 }

const hubWith = (changes: object) =>
  decodePremiereHub({ serverNow: times.startsAt, sections: { ...emptyPremiereHubSections(), ...changes } })

it('keeps the place of the next page letter for letter', () => {
  const page = hubWith({ tickets })?.sections.tickets
  // The ticket's own time is rewritten with three decimals, the cursor's is not.
  expect([page?.nextCursor, page?.items[0]?.startsAt]).toEqual([cursor, '2026-07-25T12:00:00.500Z'])
})

it.each<[string, object, boolean]>([
  ['a page with its least', { tickets: { items: [], hasMore: false, total: 0 } }, true],
  ['a page without its total', { tickets: { items: [], hasMore: false } }, false],
  ['an action that nobody knows', { tickets: { ...tickets, items: [{ ...ticket, entryAction: 'dance' }] } }, true],
  [
    'counts that add up',
    { tickets: { ...tickets, tabSummary: { selected: 'ended', counts, nextChangeAt: null } } },
    true,
  ],
  [
    'counts that do not',
    { tickets: { ...tickets, total: 5, tabSummary: { selected: 'ended', counts, nextChangeAt: null } } },
    false,
  ],
  ['a summary that is null', { tickets: { ...tickets, tabSummary: null } }, false],
  ['a drama with any id', { eligible: { items: [{ dramaId: 'a%20b', title: '伞下' }], hasMore: false } }, true],
  ['a strange section', { party: { items: [], hasMore: false } }, true],
])('judges %s', (_, changes, isTaken) => {
  // Taken means only that a hub came back, not that each entry in it was kept.
  expect(hubWith(changes) !== null).toBe(isTaken)
})
