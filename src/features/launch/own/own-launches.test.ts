/*
 * Runs the three setups for one's own premieres against a fake server, with fake timers. The
 * routes read `list` and `one` at each request, so a test changes the next answer by assigning a
 * new one. Where a call has to hang or the network has to be gone, the test replaces the global
 * fetch instead. Time moves only when a test advances it, so an expectation right after a step
 * tells what the page shows before any answer is there.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { getConsumerSession } from '@/api/consumer-auth'
import { getAccountState } from '@/features/account/account-state'
import { forgetServerTime, monotonicNowMs, noteServerTime } from '@/platform/clock'
import { openAccountApp, signInAs, type AccountApp } from '../../../../tests/support/account-app'
import { closePageSetups, openPageSetup } from '../../../../tests/support/page-setup'
import { poseZone } from '../../../../tests/support/phone-zone'
import { useMissedSupport } from './use-missed-support'
import { useMyLaunchDetailPage } from './use-my-launch-detail-page'
import { useMyLaunchesPage } from './use-my-launches-page'

/**
 * With 45 of 60 friends there are 15 left, the `remain` that the tests below expect. `more` is
 * spread last, so it can replace any of these fields.
 */
const premiere = (premiereId: string, more = {}) => ({
  premiereId,
  state: 'booking',
  dramaTitle: premiereId,
  assistCount: 45,
  ruleSnapshot: { assistThreshold: 60 },
  slotLabel: '2026-12-27T12:00:00Z',
  deadlineAt: '2026-12-26T12:00:00Z',
  ...more,
})

type Reply = { data?: unknown; status?: number; error?: string }
/**
 * A server error. With nothing shown before it, the detail page has to report it.
 */
const LOST: Reply = { status: 500, error: 'boom' }
const facets = { all: 2, booking: 1, scheduled: 1 }
let list: Reply
let one: Reply
let app: AccountApp
/**
 * Stays at `scheduled` even in the test where the premiere goes live. The page then still finds a
 * reason to wait and sets its timer again, which that test needs for its last check.
 */
const PUBLIC_DETAIL = {
  premiereId: 'rain',
  dramaId: 'rain',
  title: 'rain',
  coverUrl: null,
  coverMediaId: null,
  summary: null,
  startsAt: '2026-12-27T12:00:00Z',
  state: 'scheduled',
  publicStatusText: '预约中',
  viewerEntryAction: 'check_in',
  viewerEntryLabel: '检票入场',
  replayReleaseId: null,
}

beforeEach(() => {
  vi.useFakeTimers()
  // Shown times depend on the zone: at +8, 12:00Z reads 20:00 on the same day.
  poseZone(8)
  list = { data: { items: [premiere('rain')], total: 2, facets } }
  one = { data: premiere('rain') }
  app = openAccountApp({
    '/api/v1/premieres': () => list,
    '/api/v1/premieres/rain': () => one,
  })
  signIn('linwan')
})
afterEach(() => {
  closePageSetups()
  app.close()
  vi.useRealTimers()
})

function signIn(person: string): void {
  signInAs(person)
  getAccountState().login(person)
}
/**
 * The async form also lets promises settle between the timers, so answers arrive and are shown
 * before it returns.
 */
const pass = () => vi.advanceTimersByTimeAsync(20_000)

it('has the rows of a tab at once the next time, and keeps them when the network is gone', async () => {
  const { result: page } = openPageSetup(useMyLaunchesPage)
  expect(page.counts.value).toBeNull()
  await pass()
  expect(page.items.value).toMatchObject([{ id: 'rain', slotLabel: '2026-12-27 20:00' }])
  list = { data: { items: [], total: 2, facets } }
  page.setTab('scheduled')
  // Null is a tab that was never answered. The empty list below is an answer without rows, and the
  // page must tell the two apart.
  expect(page.items.value).toBeNull()
  await pass()
  expect(page.items.value).toEqual([])
  vi.stubGlobal('fetch', () => Promise.reject(new TypeError('no network')))
  page.setTab('all')
  // Checked before any time passes: these rows come from the first load, not from a request.
  expect(page.items.value).toHaveLength(1)
  await pass()
  // The load failed, but the tab still has rows, so it does not count as failed, and the counts
  // stay as well.
  expect([page.items.value?.length, page.hasFailed.value, page.counts.value]).toEqual([1, false, facets])
})

it('shows nobody the premieres of another person, nor those that were refused', async () => {
  const opened = openPageSetup(useMyLaunchesPage)
  await pass()
  // Hidden first, so that the change of person only clears the rows. The new ones are asked for at
  // the next show.
  opened.hide()
  getConsumerSession().clearSession()
  signIn('chenmo')
  expect(opened.result.items.value).toBeNull()
  opened.show()
  await pass()
  expect(opened.result.items.value).toHaveLength(1)
  // A refusal is not a passing failure: it takes the rows away, and without rows the tab counts as
  // failed.
  list = { status: 403, error: 'forbidden' }
  await opened.result.load()
  expect([opened.result.items.value, opened.result.hasFailed.value]).toEqual([null, true])
})

it('keeps what it told of a premiere while the server is in trouble, and opens its next step', async () => {
  const { result: page, show } = openPageSetup(useMyLaunchDetailPage, { premiereId: 'rain' })
  await pass()
  expect(page.summary.value).toMatchObject({ remain: 15, dramaTitle: 'rain', deadlineAt: '2026-12-26 20:00' })
  vi.stubGlobal('fetch', () => Promise.reject(new TypeError('no network')))
  // A second show reads everything anew, this time without a network. The loaded summary stays and
  // no message covers it.
  show()
  await pass()
  expect([page.summary.value.loaded, page.message.value]).toEqual([true, ''])
  await page.act()
  expect(app.opened.at(-1)).toBe('navigate /pages/launch/launch-invite-settings?premiereId=rain')
})

it.each(['public-detail', 'ceremony-submission'])('shows how a premiere stands while %s hangs', async (call) => {
  // Taken before the stub, so that the calls that are not under test still reach the fake server.
  const answered = globalThis.fetch
  vi.stubGlobal('fetch', (url: string, init: RequestInit) =>
    url.endsWith(call) ? new Promise(() => {}) : answered(url, init),
  )
  const { result: page } = openPageSetup(useMyLaunchDetailPage, { premiereId: 'rain' })
  // One of the three reads never settles, so waiting for all of them would show nothing. The
  // standing has to appear by itself.
  await vi.advanceTimersByTimeAsync(1000)
  expect(page.summary.value).toMatchObject({ remain: 15, dramaTitle: 'rain' })
})

it('offers the way in as soon as the premiere begins before its author’s eyes, also on a phone that is an hour slow', async () => {
  // The premiere starts at 12:00Z. The server's clock leaves one minute, the phone's own leaves
  // 61. The test advances 20 s and then 45 s, 65 s in all, which is past the start only if the
  // page counts by the server's time.
  vi.setSystemTime('2026-12-27T10:59:00Z')
  noteServerTime(Date.parse('2026-12-27T11:59:00Z'), monotonicNowMs())
  const answered = globalThis.fetch
  vi.stubGlobal('fetch', async (url: string, init: RequestInit) =>
    url.endsWith('/public-detail') ? Response.json(PUBLIC_DETAIL) : answered(url, init),
  )
  one = { data: premiere('rain', { state: 'scheduled' }) }
  const { result: page, hide } = openPageSetup(useMyLaunchDetailPage, { premiereId: 'rain' })
  await pass()
  expect(page.summary.value.action).toBe('invite-watch')
  one = { data: premiere('rain', { state: 'live' }) }
  await vi.advanceTimersByTimeAsync(45_000)
  expect(page.summary.value.action).toBe('enter')
  hide()
  // After the start the page had set a new timer, as the public detail still says `scheduled`.
  // Hiding must clear that one too.
  expect(vi.getTimerCount()).toBe(0)
  // The noted time does not belong to the page setup, so it is dropped here before another test
  // reads the clock.
  forgetServerTime()
})

it('says so when a premiere is not there', async () => {
  one = LOST
  const { result: page } = openPageSetup(useMyLaunchDetailPage, { premiereId: 'rain' })
  await pass()
  expect([page.isLoading.value, page.message.value]).toEqual([false, '首映详情暂不可用，请重试'])
  // The query has the key `premiere`, not `premiereId`, so there is no id. The message is there
  // from the beginning, without loading and without a retry.
  const other = openPageSetup(useMyLaunchDetailPage, { premiere: 'rain' }).result
  expect([other.isLoading.value, other.message.value, other.canRetry]).toEqual([false, '缺少合法首映 ID', false])
})

/**
 * Passes both conditions of the page: the state is `cancelled` and the revision is at least 1.
 */
const cancelled = { state: 'cancelled', revision: 3, cancelReason: 'assist_threshold_unmet' }

// Each row holds a name, changes to the server's premiere, the page's query, and the expected
// message and reason. An undefined reason means that `missed` stayed null. The sample row gets
// none although the server's premiere is cancelled, because without `simulate` the page does not
// ask for the server's own state.
it.each([
  ['is cancelled', cancelled, { premiereId: 'rain' }, null, '助力未达标'],
  ['has changed nothing yet', { ...cancelled, revision: 0 }, { premiereId: 'rain' }, '取消状态未知，请回查', undefined],
  ['still gathers friends', {}, { premiereId: 'rain' }, '取消状态未知，请回查', undefined],
  ['is a sample', cancelled, { visualSeed: '1' }, '预览画布：取消态需服务端 cancelled', undefined],
  ['has no id', cancelled, {}, '缺少合法首映 ID', undefined],
])('calls a premiere missed only if the server does: one that %s', async (_, more, query, message, reason) => {
  one = { data: premiere('rain', more) }
  const { result: page } = openPageSetup(useMissedSupport, query as Record<string, string>)
  await pass()
  expect([page.message.value, page.missed.value?.cancelReason]).toEqual([message, reason])
})
