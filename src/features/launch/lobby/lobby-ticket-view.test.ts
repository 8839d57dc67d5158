/*
 * Checks that missing, blank or malformed ticket input ends in placeholder words, zero counts or
 * null.
 */
import { expect, it } from 'vitest'
import { buildLobbyTicketView } from './lobby-ticket-view'

it('has words for what a ticket leaves open, and trims what it says', () => {
  expect(buildLobbyTicketView()).toMatchObject({
    dramaTitle: '首映作品',
    ticketTier: '观礼票',
    seatCode: '座位待确认',
    startsAt: null,
  })
  const ticket = { source: 'assist', zone: ' ', dramaTitle: ' 伞下 ', startsAt: '2026-12-24T20:00:00Z' } as const
  const view = buildLobbyTicketView({
    ticket,
    counts: { guest: -1, family: 2.5, audience: '3' },
    blessings: [' ', '好'],
  })
  expect(view).toMatchObject({ dramaTitle: '伞下', ticketTier: '亲友团票', seatLabel: '席位待确认', blessings: ['好'] })
  // -1 is clamped to 0, while 2.5 and the string '3' aren't integers and count as 0 too. The start
  // keeps its original text.
  expect([view.counts, view.startsAt]).toEqual([{ guest: 0, family: 0, audience: 0 }, ticket.startsAt])
})
