/*
 * Plays videos through the reward clock, from the samples of the player to the requests that the
 * server gets. Each test runs on fake timers with a signed-in viewer, and judges by the bodies of
 * the reports sent. The play helper moves time and position together, while refusals and
 * answerDelayMs decide how the server behaves.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { effectScope, type EffectScope } from 'vue'
import { getConsumerSession } from '@/api/consumer-auth'
import { decode } from '@/lib/decode'
import { emitAppVisibility } from '@/platform/app-visibility'
import { forgetServerTime, monotonicNowMs, noteServerTime } from '@/platform/clock'
import { openAccountApp, signInAs, type AccountApp } from '../../../../tests/support/account-app'
import { createWatchRewardClock, type WatchRewardClock } from './watch-reward-clock'
import { watchRewardReportSchema } from './watch-reward-records'
import type { WatchRewardSample } from './watch-reward-sample'

const REPORT = '/api/v1/points/rewards/watch'
const GRANT_LIFE_MS = 600_000
const START_MS = 1_700_000_000_000
/** The phone's clock is an hour behind. */
const SERVER_AHEAD_MS = 3_600_000

let app: AccountApp
let scope: EffectScope
let clock: WatchRewardClock
/** What the server answers to the next reports; then it takes them all. */
let refusals: number[]
let answerDelayMs: number

/**
 * Rests on the monotonic clock, so that a test can set the phone's wall clock without moving the
 * server's time.
 */
const serverNow = () => START_MS + monotonicNowMs() + SERVER_AHEAD_MS

beforeEach(() => {
  vi.useFakeTimers({ now: START_MS })
  refusals = []
  answerDelayMs = 0
  // The app must know the server's time before anything plays; the last test takes this knowledge
  // away again.
  noteServerTime(serverNow(), monotonicNowMs())
  app = openAccountApp({
    [REPORT]: async () => {
      if (answerDelayMs) await new Promise((resolve) => setTimeout(resolve, answerDelayMs))
      // Taken when the answer is given, not when the request comes in; with the list empty the
      // report is accepted.
      const status = refusals.shift()
      return status ? { status, error: 'refused' } : { data: {} }
    },
  })
  signInAs('ana')
  scope = effectScope()
  // The clock registers its end with the surrounding scope, so stopping this scope stands for
  // leaving the page.
  clock = scope.run(createWatchRewardClock) as WatchRewardClock
})

afterEach(() => {
  scope.stop()
  app.close()
  forgetServerTime()
  vi.useRealTimers()
})

const pass = (ms: number) => vi.advanceTimersByTimeAsync(ms)
const reports = () =>
  app.sent.filter(({ path }) => path === REPORT).map(({ body }) => decode(watchRewardReportSchema, body))
/** How much watching the server has been told of. */
const reportedMs = () =>
  reports()
    .flatMap(({ intervals }) => intervals)
    .reduce((total, [from, to]) => total + to - from, 0)

function grantVideo(token = 'first'): WatchRewardSample {
  const issuedAtMs = serverNow()
  return {
    releaseId: 'rain',
    episodeId: 'e1',
    mediaId: 'm1',
    generation: 1,
    bindingId: 1,
    grant: { token, issuedAtMs },
    expiresAtMs: issuedAtMs + GRANT_LIFE_MS,
    positionSeconds: 0,
    active: true,
  }
}

/** Plays on from where the video stands, with four reports of its place in a second. */
async function play(video: WatchRewardSample, seconds: number): Promise<WatchRewardSample> {
  // The first sample only sets the starting point. Five seconds then make 20 steps of 250 ms, or
  // 5000 ms of playing. The sample returned lets another call go on from the same place.
  let now = video
  clock.observe(now)
  for (let step = 0; step < seconds * 4; step += 1) {
    await pass(250)
    now = { ...now, positionSeconds: now.positionSeconds + 0.25 }
    clock.observe(now)
  }
  await pass(0)
  return now
}

it("reports in the server's time, once five seconds have come together", async () => {
  const video = grantVideo()
  const watched = await play(video, 4)
  expect(reports()).toEqual([])
  // The repeated first position adds nothing, so this second brings the total from 4000 to exactly
  // 5000 ms.
  await play(watched, 1)
  const { issuedAtMs } = video.grant
  expect(reports()).toEqual([
    {
      releaseId: 'rain',
      episodeId: 'e1',
      mediaId: 'm1',
      generation: 1,
      grant: 'first',
      intervals: [[issuedAtMs, issuedAtMs + 5000, 0, 5000]],
    },
  ])
})

it.each<[string, (video: WatchRewardSample) => void]>([
  ['pauses', (video) => clock.observe({ ...video, active: false })],
  ['opens something else', () => clock.observe(null)],
  ['leaves the app', () => emitAppVisibility('hidden')],
  ['leaves the page', () => scope.stop()],
])('reports the rest as soon as the viewer %s', async (_name, stop) => {
  // Two seconds are too few for a report of their own, so what is sent comes from the stop.
  const watched = await play(grantVideo(), 2)
  stop(watched)
  await pass(0)
  expect(reports().map(({ intervals }) => intervals.map(([from, to]) => to - from))).toEqual([[2000]])
  // A new clock asks for the visibility when it is created, and one that begins hidden would count
  // nothing in the next test.
  emitAppVisibility('visible')
})

it('counts nothing that plays while the app is hidden', async () => {
  emitAppVisibility('hidden')
  await play(grantVideo(), 6)
  emitAppVisibility('visible')
  expect(app.sent).toEqual([])
})

it.each([503, 429, 408])('sends a report again, unchanged, after the answer %i', async (status) => {
  refusals = [status]
  await play(grantVideo(), 5)
  clock.observe(null)
  // The repeat must not come within the first 4999 ms. The long wait after it shows that an
  // accepted report is not sent a third time.
  await pass(4999)
  expect(reports()).toHaveLength(1)
  await pass(60_000)
  const [first, ...others] = reports()
  expect(others).toEqual([first])
})

it('asks no more often for many films than for one while the server takes no reports, and tells it of each in the end', async () => {
  const watchFilms = async (count: number) => {
    // The films differ only in their grant. Each starts at 0 while the one before stands at 5000
    // ms, so the new grant takes over at once.
    for (let film = 0; film < count; film += 1) await play(grantVideo(`film-${film}`), 5)
    clock.observe(null)
  }
  const filmsReportedSince = (start: number) =>
    reports()
      .slice(start)
      .map(({ grant }) => grant)
  refusals = Array.from({ length: 9999 }, () => 503)
  await watchFilms(30)
  await pass(300_000)
  const before = reports().length
  await pass(300_000)
  // Twelve a minute is one report in five seconds for all 30 films together; 58 to 62 reports in
  // the five minutes pass.
  expect((reports().length - before) / 5).toBeCloseTo(12, 0)

  // 750 seconds have gone by, and even the last grant, issued at 145 s, ran out at 745 s. What was
  // watched in time must still be reported.
  refusals = []
  const first = reports().length
  // At one report in five seconds there is room for 30, one for each film.
  await pass(150_000)
  expect(new Set(filmsReportedSince(first)).size).toBe(30)

  // Those of somebody who has left wait no longer.
  refusals = Array.from({ length: 9999 }, () => 503)
  await watchFilms(10)
  signInAs('ben')
  await pass(60_000)
  refusals = [503]
  await watchFilms(1)
  await pass(5000)
  // A negative start takes the last two reports: the refused one and its repeat. A report left
  // from the viewer before would show up among them.
  expect(filmsReportedSince(-2)).toEqual(['film-0', 'film-0'])
})

it('reports no more under a grant that the server has refused', async () => {
  refusals = [403]
  // The 20 further seconds would be enough for several reports if the grant still counted.
  await play(await play(grantVideo(), 5), 20)
  clock.observe(null)
  await pass(60_000)
  expect(reports()).toHaveLength(1)
})

it('stops for good when the user signs out', async () => {
  refusals = [503]
  const watched = await play(grantVideo(), 5)
  getConsumerSession().clearSession()
  // Neither the waiting repeat nor these six seconds may reach the server once the session is
  // gone.
  await play(watched, 6)
  await pass(60_000)
  expect(reports()).toHaveLength(1)
})

it.each<[string, () => unknown]>([
  ['somebody has set the clock of the phone', () => vi.setSystemTime(Date.now() + 7_200_000)],
  [
    'the app was in the background',
    () => {
      emitAppVisibility('hidden')
      emitAppVisibility('visible')
    },
  ],
])('loses nothing after %s', async (_name, happen) => {
  const video = grantVideo()
  const watched = await play(video, 3)
  await happen()
  await play(watched, 6)
  // Sends the rest that has not come to five seconds, so that the sum can be exact.
  clock.observe(null)
  await pass(0)
  expect(reportedMs()).toBe(9000)
  const { issuedAtMs } = video.grant
  const intervals = reports().flatMap((report) => report.intervals)
  // Two hours added to the phone's clock would put an interval far beyond this limit if they
  // leaked into the server's time.
  expect(intervals.every(([from, to]) => from >= issuedAtMs && to <= issuedAtMs + 39_100)).toBe(true)
})

it('reports the last seconds too when the viewer leaves during a report', async () => {
  answerDelayMs = 3000
  await play(grantVideo(), 7)
  // The report begun at 5 s is answered only at 8 s, so the page ends at 7 s with 2000 ms not yet
  // told.
  scope.stop()
  await pass(10_000)
  expect(reportedMs()).toBe(7000)
})

it('reports each stretch under the grant that it was watched with', async () => {
  const watched = await play(grantVideo(), 6)
  const renewed = grantVideo('second')
  // The first sample under the new grant stands where the old one stopped, so the old grant stays.
  // The next step of 250 ms still belongs to it, which makes 6250 ms; the other 23 steps make
  // 5750.
  await play({ ...renewed, positionSeconds: watched.positionSeconds }, 6)
  clock.observe(null)
  await pass(0)
  const lengths = new Map<string, number>()
  for (const { grant, intervals } of reports()) {
    for (const [from, to] of intervals) lengths.set(grant, (lengths.get(grant) ?? 0) + to - from)
  }
  expect(Object.fromEntries(lengths)).toEqual({ first: 6250, second: 5750 })
})

it('reports in the time of the grant where nobody knows that of the server', async () => {
  forgetServerTime()
  const video = grantVideo()
  await play(video, 5)
  const { issuedAtMs } = video.grant
  // The phone's own clock would put the interval an hour before the grant was issued.
  expect(reports().flatMap(({ intervals }) => intervals)).toEqual([[issuedAtMs, issuedAtMs + 5000, 0, 5000]])
})
