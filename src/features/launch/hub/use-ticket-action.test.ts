/*
 * Taps a ticket card as the premiere tab would and checks which page opens, what happens to the
 * ticket and what is said. `openTab` sets up a hall, reads the hub to get a real card and returns
 * a `tap` that starts the action and moves the faked time on. The page navigator is replaced, so
 * `opened` collects paths instead of changing pages, and `topPageId` decides which page is in
 * front.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { ApiClientError } from '@/api/api-client-error'
import { getConsumerApiClient } from '@/api/consumer-auth'
import { pageNavigator } from '@/platform/page-host/host'
import { openHall } from '../../../../tests/support/premiere-hall'
import { takeLobbyHandoff, takePreloadedTheaterEntry } from './entry-handoffs'
import { fetchPremiereHub } from './premiere-hub'
import { useTicketAction } from './use-ticket-action'

let opened: string[]
let topPageId: number

beforeEach(() => {
  vi.useFakeTimers({ now: Date.parse('2026-12-24T12:00:00Z') })
  ;[opened, topPageId] = [[], 1]
  vi.spyOn(pageNavigator, 'run').mockImplementation(async (call) => {
    // Keeps the path without its query, so the tests compare pages and not their parameters.
    if (call.kind !== 'back') opened.push(call.url.split('?')[0] ?? '')
    return { ok: true }
  })
  // A test that changes `topPageId` plays somebody who has gone to another page.
  vi.spyOn(pageNavigator, 'stack').mockImplementation(() => [
    { id: topPageId, route: '', fullPath: '', options: {}, isTabRoot: true, component: {}, entryNumber: 0 },
  ])
})
afterEach(() => {
  vi.useRealTimers()
  vi.restoreAllMocks()
})

/**
 * Returns two views of one ticket: `ticket` from the hall, whose state follows the steps, and
 * `hubTicket`, the card as it was read, which stays as it is.
 */
async function openTab(begin: object) {
  const hall = await openHall(begin)
  const onTicketChanged = vi.fn()
  const action = useTicketAction(onTicketChanged)
  const reading = fetchPremiereHub()
  await vi.advanceTimersByTimeAsync(100)
  const hub = await reading
  const [ticket] = hub.ok ? hub.data.sections.tickets.items : []
  if (!ticket) throw new Error('no ticket')
  const tap = async (ms = 1000): Promise<void> => {
    // Not awaited, since the action may wait for timers that only the next line moves.
    void action.runPremiereTicketAction(ticket)
    await vi.advanceTimersByTimeAsync(ms)
  }
  return { ...hall, action, tap, onTicketChanged, hubTicket: ticket }
}

it('checks in, and hands the ticket to the lobby', async () => {
  const { tap, ticket, hubTicket, onTicketChanged } = await openTab({ inSeconds: 600 })
  await tap()
  expect([opened, ticket.state]).toEqual([['/pages/launch/conference-lobby'], 'checked_in'])
  expect(takeLobbyHandoff(hubTicket.premiereId, hubTicket.ticketId)?.ticket.state).toBe('checked_in')
  expect(onTicketChanged).toHaveBeenCalled()
})

// The film began 20 s ago and the ticket is checked in, so only the step to a seat is left before
// the room opens.
it('seats whoever comes during the film, and opens the room with its picture', async () => {
  const { tap, ticket, hubTicket } = await openTab({ inSeconds: -20, tickets: 'checked_in' })
  await tap()
  expect([opened, ticket.state]).toEqual([['/pages/launch/conference-room'], 'seated'])
  expect(takePreloadedTheaterEntry(hubTicket.premiereId, hubTicket.ticketId)?.liveState.connected).toBe(true)
})

it('calls nobody back who has gone to another page meanwhile', async () => {
  const { tap, action } = await openTab({ inSeconds: 600 })
  // With 0 ms the first request is still under way when the page changes. Its answer must then
  // open nothing and say nothing, yet free the card for another tap.
  void tap(0)
  topPageId = 2
  await vi.advanceTimersByTimeAsync(1000)
  expect([opened, action.actionMessage.value, action.pendingTicketId.value]).toEqual([[], null, null])
})

it('acts on what the premiere is now, not on an old card', async () => {
  const { tap, evening, asked } = await openTab({ inSeconds: 600 })
  // The premiere now began an hour ago, while the card still offers the way in. One request is
  // enough to notice this, and no check-in follows.
  evening.startsAtMs = Date.now() - 3_600_000
  asked.length = 0
  await tap()
  expect([opened, asked.length]).toEqual([['/pages/launch/premiere-drama-detail'], 1])
})

// The first check-in reaches the server and only its answer is lost. The second tap goes on to the
// lobby, and the revision is still 2 after it.
it('checks in once, though the answer was lost', async () => {
  const { tap, ticket, action, network } = await openTab({ inSeconds: 600 })
  network.dropsAnswerOf = 'check-in'
  await tap()
  expect([opened, action.actionMessage.value]).toEqual([[], '检票失败，请稍后重试'])
  await tap()
  expect([opened, ticket.revision]).toEqual([['/pages/launch/conference-lobby'], 2])
})

// A 403 at the check-in gets the message of that step. Only a refusal while the entry is prepared
// means that there is no ticket.
it('doubts no ticket because its check-in was refused', async () => {
  const { tap, action } = await openTab({ inSeconds: 600 })
  const request = vi.mocked(getConsumerApiClient().request)
  const send = request.getMockImplementation()
  request.mockImplementation(async (path, options) => {
    if (!send || path.endsWith('/check-in')) throw new ApiClientError('forbidden', '', { status: 403 })
    return send(path, options)
  })
  await tap()
  expect(action.actionMessage.value).toBe('检票失败，请稍后重试')
})

// The check-in itself goes through here; only the opening of the page fails, and that has a
// message of its own.
it('says so when the lobby does not open', async () => {
  const { tap, action } = await openTab({ inSeconds: 600 })
  vi.mocked(pageNavigator.run).mockResolvedValue({ ok: false, reason: 'failed' })
  await tap()
  expect(action.actionMessage.value).toBe('票券准备失败，请稍后重试')
})
