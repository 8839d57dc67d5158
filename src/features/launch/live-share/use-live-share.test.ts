/*
 * These tests open a page around `useLiveShare` against a fake server and check what a viewer sees
 * and how often the server is asked. Fake timers drive everything: `answer` sets the reply, `open`
 * shows the page and lets the first poll finish, `pass` moves time on, and `polls` counts the
 * requests to the one path. A test plays the part of the video element by calling the handlers on
 * the surface. Since the poll count is compared exactly, waits end a little after the timer they
 * are meant to reach.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import type { PremiereLiveShareStatus } from '@/features/share/premiere-live-share'
import { openFeedApp, type FeedApp, type FeedReply } from '../../../../tests/support/home-page'
import { closePageSetups, openPageSetup } from '../../../../tests/support/page-setup'
import { useLiveShare } from './use-live-share'

const PATH = '/api/v1/premieres/rain/live-share'
const NOW = Date.parse('2026-12-01T12:00:00Z')
let app: FeedApp

beforeEach(() => {
  vi.useFakeTimers({ now: NOW })
  app = openFeedApp()
  app.server.latencyMs = 0
})
afterEach(() => {
  // Pages are closed first, while the server and the fake timers that they use are still there.
  closePageSetups()
  app.close()
  vi.useRealTimers()
})

/**
 * The async form also lets promises settle between timers, so a poll, its answer and the next
 * timer can all happen within one call.
 */
const pass = (ms: number) => vi.advanceTimersByTimeAsync(ms)
const polls = (): number => app.server.calls.filter(({ path }) => path === PATH).length
const answer = (reply: FeedReply) => void (app.server.answers[`GET ${PATH}`] = () => reply)

/** What the server says of the showing: it changes in so many ms, or nobody knows when. */
function showing(state: PremiereLiveShareStatus['state'], changesInMs: number | null, streamKey = 'first'): FeedReply {
  // Both instants hang on NOW and not on the moment of the reply. The same reply given 120 s
  // later, as in the test of the hidden page, still has its change 90 s after its own `serverNow`.
  const serverNow = new Date(NOW).toISOString()
  const nextChangeAt = changesInMs === null ? null : new Date(NOW + changesInMs).toISOString()
  const data = { premiereId: 'rain', title: '雨夜归人', serverNow, nextChangeAt, state }
  return { data: { ...data, streamKey: state === 'live' ? streamKey : null } }
}

/**
 * The reply must be in place before the page opens, because showing the page asks at once. A
 * `premiereId` or another key in `query` goes into the link that the page loads with.
 */
async function open(reply: FeedReply, query: Record<string, string> = {}) {
  answer(reply)
  const { result: live, ...page } = openPageSetup(() => useLiveShare(() => {}), { premiereId: 'rain', ...query })
  await pass(1)
  return {
    ...page,
    live,
    /** The first picture of the stream. */
    async watch() {
      // Without a presented frame `togglePlayback` would take a tap as a wish to play, not to
      // pause.
      const handlers = live.surface.value?.handlers
      handlers?.ready()
      handlers?.play()
      handlers?.framePresented(0)
      await pass(0)
    },
    shown: () => (live.isLive.value ? (live.surface.value ? 'stream' : 'no stream') : live.statusText.value),
  }
}

it('stops the stream at the minute of the change and asks what comes, whatever the clock on the wall says', async () => {
  const page = await open(showing('live', 20_000))
  expect(page.live.surface.value?.sourceUrl).toMatch(/\/premieres\/rain\/live-share\/stitched\.m3u8$/)
  // This moves the date by an hour but fires no timer, so the change must still come 20 s after
  // the first answer.
  vi.setSystemTime(NOW + 3_600_000)
  await pass(19_900)
  expect([page.shown(), polls()]).toEqual(['stream', 1])
  // A slow second answer keeps the page between the two states long enough to see the syncing text
  // and the empty surface. The poll timer is due at this same moment; the change clears it, so the
  // count is 2 and not 3.
  app.server.latencyMs = 1000
  answer(showing('ended', null))
  await pass(100)
  expect([page.shown(), page.live.surface.value, polls()]).toEqual(['正在同步放映进度', null, 2])
  // An ended showing sets no further poll, so a minute adds nothing to the count.
  await pass(60_000)
  expect([page.shown(), polls()]).toEqual(['正片放映已结束', 2])
})

// The number is the wait until the second request: 90 s is cut to the longest wait of 30 s, 100 ms
// is raised to the shortest of 250 ms, and a missing premiere is not asked about again.
it.each<[string, FeedReply, number, string]>([
  ['a showing that begins later', showing('waiting', 90_000), 30_000, '等待正片放映'],
  ['a showing that begins at once', showing('waiting', 100), 250, '等待正片放映'],
  ['a stream without an end', showing('live', null), 250, '正在同步放映进度'],
  ['a stream that should have ended', showing('live', -1), 250, '正在同步放映进度'],
  ['a server in trouble', { status: 503, error: 'down' }, 5000, '直播暂时无法读取，请重试'],
  ['a premiere that is gone', { status: 404, error: 'not_found' }, Infinity, '这场首映礼暂不可观看'],
])('tells of %s, and asks again in time', async (_name, reply, afterMs, text) => {
  const page = await open(reply)
  expect([page.shown(), polls()]).toEqual([text, 1])
  // Infinity can't be waited for, so two minutes without a request count as never.
  const waitMs = Math.min(afterMs, 120_000)
  // The two steps close in on the timer from both sides: for 250 ms there is one request after
  // about 241 ms and a second by about 261 ms.
  await pass(waitMs - 10)
  expect(polls()).toBe(1)
  await pass(20)
  expect(polls()).toBe(afterMs === Infinity ? 1 : 2)
})

it('lets the stream go on through a trouble that may pass, and stops it when the premiere is gone', async () => {
  const page = await open(showing('live', 70_000))
  await page.watch()
  answer({ status: 503, error: 'down' })
  // The first look is at 0 s and the next at 30 s; that one fails, and retries follow at 35, 40,
  // 45 and 50 s, which makes six.
  await pass(50_100)
  expect([page.shown(), polls()]).toEqual(['stream', 6])
  answer({ status: 404, error: 'not_found' })
  await pass(5000)
  expect([page.shown(), page.live.surface.value]).toEqual(['这场首映礼暂不可观看', null])
})

it('leaves a viewer who has paused alone, also when another stream begins', async () => {
  const page = await open(showing('live', 90_000))
  await page.watch()
  const surface = page.live.surface.value
  page.live.togglePlayback()
  await pass(30_100)
  // The same surface object means that the poll in between has not bound the stream anew.
  expect([page.live.surface.value, page.live.command.value?.type]).toEqual([surface, 'pause'])
  answer(showing('live', 90_000, 'second'))
  await pass(30_100)
  // The new key unbinds the old stream, but a paused viewer doesn't get the new one until the tap
  // below.
  expect([page.shown(), page.live.isPausedByViewer.value]).toEqual(['no stream', true])
  page.live.togglePlayback()
  expect(page.live.surface.value?.mediaGeneration).toBeGreaterThan(surface?.mediaGeneration ?? 0)
  expect(page.live.isPausedByViewer.value).toBe(false)
})

it('plays with one tap what the phone has refused to start', async () => {
  const { live } = await open(showing('live', 90_000))
  const handlers = live.surface.value?.handlers
  handlers?.ready()
  handlers?.error({ detail: { errCode: 'html5_play_rejected' } })
  // It has begun in the midst of the stream, and tells so.
  handlers?.timeUpdate({ detail: { currentTime: 17, duration: 60 } })
  // The position alone doesn't count as watching, so this tap must play and not pause.
  live.togglePlayback()
  expect([live.isBroken.value, live.isPausedByViewer.value]).toEqual([false, false])
  expect(live.command.value).toMatchObject({ type: 'play', sequence: 2 })
})

it('asks at once when the stream breaks off', async () => {
  const page = await open(showing('live', 90_000))
  await page.watch()
  // The end comes 90 s too early for the server's plan, so the page asks without waiting for its
  // poll timer.
  page.live.surface.value?.handlers.ended()
  await pass(1)
  expect([page.live.surfaceMessage.value, polls()]).toEqual(['正在同步放映进度', 2])
})

it('begins the stream again by itself once the network is back', async () => {
  const page = await open(showing('live', 90_000))
  await page.watch()
  answer({ status: 503, error: 'down' })
  page.live.surface.value?.handlers.error({ detail: { errCode: 2 } })
  // The error causes one request at once and a retry 5 s later; both fail, and the stream stays
  // broken.
  await pass(5100)
  expect(page.live.isBroken.value).toBe(true)
  answer(showing('live', 80_000))
  // The next retry finds the server well, and more than 5 s have gone by since the stream was last
  // started, so it may start again.
  await pass(5100)
  expect([page.live.isBroken.value, page.shown()]).toEqual([false, 'stream'])
})

it('neither plays nor asks while something else is open', async () => {
  const page = await open(showing('live', 90_000))
  page.hide()
  // The wait is longer than every poll interval, so a timer left running would show in the count.
  await pass(120_000)
  expect([page.live.surface.value, polls()]).toEqual([null, 1])
  page.show()
  await pass(1)
  expect([page.shown(), polls()]).toEqual(['stream', 2])
})

it('refuses a link that says more than it may', async () => {
  expect((await open(showing('live', 90_000), { inv: 'a1' })).shown()).toBe('stream')
  // `inv` is taken off before the link is judged, while an unknown key such as `from` makes the
  // whole link invalid.
  expect((await open(showing('live', 90_000), { from: 'x' })).shown()).toBe('这场首映礼暂不可观看')
})
