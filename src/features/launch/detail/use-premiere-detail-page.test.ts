/*
 * Tests what a tap on a premiere's page leads to: a reserved seat, the lobby, the sign-in, or a
 * toast. A simulated hall answers the requests, while the navigator only records where it was
 * sent. Time is faked, so a test starts an action, changes the world around it and then calls
 * `pass` to let everything run. Many cases put another page on top or sign somebody out in
 * between, to see that an action neither leads people away from elsewhere nor hides its outcome.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { getConsumerApiClient, getConsumerSession } from '@/api/consumer-auth'
import { pause } from '@/lib/pause'
import { messages } from '@/platform/messages/message-state'
import { pageNavigator } from '@/platform/page-host/host'
import { closePageSetups, openPageSetup } from '../../../../tests/support/page-setup'
import { openHall } from '../../../../tests/support/premiere-hall'
import { findSamplePerson } from '../../../../service/people'
import { openSession } from '../../../../service/sessions'
import { findTicketPage, usePremiereEntry } from '../hub/enter-premiere'
import { usePremiereDetailPage } from './use-premiere-detail-page'

let opened: string[]
/**
 * The id of the page that the navigator reports on top. Tests set it to 8 after a tap to act as if
 * the viewer had moved on.
 */
let topPageId: number

beforeEach(() => {
  vi.useFakeTimers({ now: Date.parse('2026-12-24T12:00:00Z') })
  ;[opened, topPageId] = [[], 7]
  // Notes `back` or the path without its query, and claims success without opening anything.
  vi.spyOn(pageNavigator, 'run').mockImplementation(async (call) => {
    opened.push(call.kind === 'back' ? 'back' : (call.url.split('?')[0] ?? ''))
    return { ok: true }
  })
  vi.spyOn(pageNavigator, 'stack').mockImplementation(() => [
    { id: topPageId, route: '', fullPath: '', options: {}, isTabRoot: false, component: {}, entryNumber: 0 },
  ])
})
// The toast lives in shared state, so one left over would show up in the next test.
afterEach(() => {
  closePageSetups()
  messages.hideToast()
  vi.useRealTimers()
  vi.restoreAllMocks()
})

const pass = (ms = 1000) => vi.advanceTimersByTimeAsync(ms)

/** From now on the server says this of the premiere, whatever else is true. */
function answerWith(change: object): void {
  // `request` has to be a mock already, so a hall must be open. The change is laid over the data
  // of every later reply, whichever path was called.
  const calls = vi.mocked(getConsumerApiClient().request)
  const answer = calls.getMockImplementation()
  calls.mockImplementation(async (...call) => {
    const reply = await answer?.(...call)
    return { ...reply!, data: { ...(reply?.data as object), ...change } }
  })
}

async function openDetail({ hasTicket = true, inSeconds = 600 } = {}) {
  const { evening, network } = await openHall({ inSeconds })
  // The ticket is taken away before the page opens, so that its first reading already finds none.
  if (!hasTicket) {
    evening.firstTicketState = 'none'
    evening.tickets.clear()
  }
  const page = openPageSetup(usePremiereDetailPage, { premiereId: evening.premiereId })
  await pass()
  return { ...page, evening, network, toast: () => messages.state.toast?.text }
}

it("doesn't blame the network for a premiere that doesn't exist", async () => {
  await openHall({ inSeconds: 600 })
  const { result } = openPageSetup(usePremiereDetailPage, { premiereId: 'nowhere' })
  await pass()
  expect([result.hasFailed.value, result.isMissing.value]).toEqual([true, true])
})

it('reserves a seat and leads back', async () => {
  const { result } = await openDetail({ hasTicket: false })
  // Not awaited, because the faked timers move only in `pass`; waiting here could block the test.
  void result.act()
  await pass()
  expect(opened).toEqual(['back'])
})

it('leads back from a seat that was reserved although nobody heard so, also days before', async () => {
  const { result, network, toast } = await openDetail({ hasTicket: false, inSeconds: 3 * 86_400 })
  // The reservation reaches the server and only its answer is lost, unlike `dropsCallOf`, where
  // the call itself is. The page must therefore find the seat without having been told of it.
  network.dropsAnswerOf = 'reservations'
  void result.act()
  await pass()
  expect([opened, toast()]).toEqual([['back'], undefined])
})

it.each([
  ['issued', '检票入场'],
  ['none', '首映已开始，预约已截止'],
] as const)('lets a guest of an evening that is on sign in, then reads their ticket (%s)', async (tickets, label) => {
  const { world, evening } = await openHall({ inSeconds: -20 })
  // The session is opened in advance but set only after the tap, so the page is first read as a
  // guest's.
  const tokens = openSession(world, findSamplePerson('xiaoman')?.userId ?? '')
  evening.firstTicketState = tickets
  getConsumerSession().clearSession()
  const { result } = openPageSetup(usePremiereDetailPage, { premiereId: evening.premiereId })
  await pass()
  // A guest gets the same general label in both cases; only after signing in does the ticket
  // decide between going in and being too late.
  expect(result.detail.value).toMatchObject({ viewerEntryAction: 'enter', viewerEntryLabel: '已有票券，去入场' })
  void result.act()
  await pass()
  expect(opened).toEqual(['/pages/auth/login'])
  getConsumerSession().setSession(tokens)
  await pass()
  expect(result.detail.value?.viewerEntryLabel).toBe(label)
})

it('sends no guest to a premiere that was called off, nor to the sign-in for it', async () => {
  const { evening } = await openHall({ inSeconds: 600 })
  getConsumerSession().clearSession()
  const { result } = openPageSetup(usePremiereDetailPage, { premiereId: evening.premiereId })
  await pass()
  const calledOff = { state: 'cancelled', viewerEntryAction: 'unavailable', viewerEntryLabel: '首映礼已取消' }
  // Changed after the page was read, so the tap starts from an outdated offer and has to notice
  // the cancellation itself.
  answerWith(calledOff)
  void result.act()
  await pass()
  expect(result.detail.value).toMatchObject(calledOff)
  expect([opened, messages.state.toast?.text]).toEqual([[], '首映礼已取消'])
})

// Closes the page at once, or 70 ms into the reservation. Either way the seat must be kept, with
// no navigation and no toast.
it.each([0, 70])('reserves the seat of somebody who closes the page after %i ms, and leaves them alone', async (ms) => {
  const { result, record, close, toast } = await openDetail({ hasTicket: false })
  void result.act()
  await pass(ms)
  close()
  topPageId = 8
  await pass()
  expect([opened, toast()]).toEqual([[], undefined])
  // Opening the page anew with the same options shows whether the seat was really taken.
  const again = openPageSetup(usePremiereDetailPage, record.options)
  await pass()
  expect(again.result.detail.value?.viewerEntryAction).toBe('check_in')
})

it('tells on any page that a seat was not reserved', async () => {
  const { result, network, toast } = await openDetail({ hasTicket: false })
  network.dropsCallOf = 'reservations'
  void result.act()
  topPageId = 8
  await pass()
  expect([opened, toast()]).toEqual([[], `《${result.detail.value?.title}》：网络异常，请稍后重试`])
})

// The premiere begins after 600 seconds, so 700 have gone past its start. In the second case the
// deadline lies at 0, long gone, with a threshold of 9, and the premiere counts as cancelled.
it.each([
  [700_000, {}, '首映已开始，预约已截止'],
  [1000, { gathering: { threshold: 9, deadlineAtMs: 0 } }, '已取消'],
])('tells on any page that it was too late for a seat (%i ms, %j)', async (ms, change, words) => {
  const { result, evening, toast } = await openDetail({ hasTicket: false })
  await pass(ms)
  Object.assign(evening, change)
  void result.act()
  topPageId = 8
  await pass()
  expect(toast()).toBe(`《${result.detail.value?.title}》：${words}`)
})

it('tells on any page that there is only a replay left of what somebody wanted a seat for', async () => {
  const { result, toast } = await openDetail({ hasTicket: false })
  const isOver = { state: 'ended', publicStatusText: '首映已结束' }
  // The page still offers a seat when it is tapped, while the server now offers only the replay.
  // The toast must give the state, and nothing may be opened.
  answerWith({ ...isOver, viewerEntryAction: 'replay', viewerEntryLabel: '看回放', replayReleaseId: 'drama-rain' })
  void result.act()
  topPageId = 8
  await pass()
  expect([opened, toast()]).toEqual([[], `《${result.detail.value?.title}》：首映已结束`])
})

it.each([
  [0, '《雨停之前别回头》：请先登录'],
  // No seat is left for whoever signs in now.
  [700_000, undefined],
])('tells guests on any page to sign in for a seat while there are seats (after %i ms)', async (ms, words) => {
  const { evening } = await openHall({ inSeconds: 600 })
  getConsumerSession().clearSession()
  const { result } = openPageSetup(usePremiereDetailPage, { premiereId: evening.premiereId })
  await pass()
  // With 700 seconds the start has passed before the tap, and no toast is expected; with 0 there
  // are still seats.
  await pass(ms)
  void result.act()
  topPageId = 8
  await pass()
  expect([opened, messages.state.toast?.text]).toEqual([[], words])
})

it('reserves nothing for somebody who wanted to go in, and has gone elsewhere', async () => {
  const { result, evening } = await openDetail()
  // The ticket disappears after the page has offered entry. The tap then finds that a seat could
  // be reserved, but must not do so unasked, as the empty ticket list shows.
  evening.firstTicketState = 'none'
  evening.tickets.clear()
  void result.act()
  topPageId = 8
  await pass()
  expect([result.detail.value?.viewerEntryAction, evening.tickets.size]).toEqual(['reserve', 0])
})

it('goes on with a tap although the app was hidden and shown again', async () => {
  const { result, hide, show, toast } = await openDetail()
  void result.act()
  // Hiding and showing happen before any time passes, so they fall into the middle of the action.
  hide()
  show()
  await pass()
  expect([opened, toast()]).toEqual([['/pages/launch/conference-lobby'], undefined])
})

it('leads into the hall from a page of the author’s, too, although the app was hidden and shown again', async () => {
  const { evening } = await openHall({ inSeconds: 600 })
  const { result, hide, show } = openPageSetup(usePremiereEntry)
  void result.enter(evening.premiereId)
  hide()
  show()
  await pass()
  // The empty id shows that the entry is no longer pending.
  expect([opened, result.enteringId.value]).toEqual([['/pages/launch/conference-lobby'], ''])
})

it('finds the ticket of who has accepted an invitation before, and keeps nobody waiting for it', async () => {
  const { evening, ticket, network } = await openHall({ inSeconds: 600 })
  const { premiereId } = evening
  // Starts the search, lets 5 seconds pass and only then awaits it, so a search that took longer
  // would hang the test.
  const find = async () => {
    const page = findTicketPage(premiereId)
    await pass(5000)
    return page
  }
  const client = getConsumerApiClient()
  const request = client.request.bind(client)
  const calls = vi.spyOn(client, 'request')
  // Only the first call is slowed, by 3 seconds, and its answer must still be used. Together with
  // the call below that never ends, this puts the point of giving up between 3 and 5 seconds.
  calls.mockImplementationOnce(async (...order) => {
    await pause(3000)
    return request(...order)
  })
  expect(await find()).toBe(`/pages/launch/conference-lobby?premiereId=${premiereId}&ticketId=${ticket.ticketId}`)
  network.dropsCallOf = 'premiere-hub'
  expect(await find()).toBeNull()
  calls.mockReturnValue(new Promise(() => {}))
  expect(await find()).toBeNull()
})

it('shows the premiere again when its viewer is signed out in the middle of a tap', async () => {
  const { result } = await openDetail()
  void result.act()
  // 10 ms are enough to start the action but not to finish it, so signing out falls in between.
  // The premiere must be readable afterwards, and the button free again.
  await pass(10)
  getConsumerSession().clearSession()
  await pass()
  expect([result.detail.value !== null, result.actionPending.value]).toEqual([true, false])
})

// Loses one call at a time. Hub and entry share a message about the ticket, while a lost public
// detail has its own; in no case may a page be opened.
it.each([
  ['premiere-hub', '票券准备失败，请稍后重试'],
  ['entry', '票券准备失败，请稍后重试'],
  ['public-detail', '暂时无法确认首映安排，请重试'],
])('says that it failed, not that there is no ticket, when the call of %s is lost', async (call, words) => {
  const { result, network, toast } = await openDetail()
  network.dropsCallOf = call
  void result.act()
  await pass()
  expect([opened, toast()]).toEqual([[], words])
})
