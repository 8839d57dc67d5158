/*
 * Plays made-up player reports through the real analytics under a fake clock and checks the
 * snapshots that come out. watch builds one analytics object with a list in place of the queue;
 * start, play, progress and report move the player and the clock, and last gives the newest
 * upload. Cases that check a total close with dispose, finish or suspend, because time watched
 * between milestones isn't uploaded before that. The later cases deal with who is watching, with
 * the phone's agreement and with the handoff from feed to player.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { getConsumerSession } from '@/api/consumer-auth'
import type { PlayerSnapshot, PlayerState } from '@/components/consume/player-types'
import { decode } from '@/lib/decode'
import {
  analyticsSnapshotSchema,
  type AnalyticsSnapshot,
  type AnalyticsSurface,
  type EndReason,
} from './analytics-snapshot'
import { stashHomePlaybackHandoff, takeHomePlaybackHandoff } from './home-playback-handoff'
import { createPlaybackAnalytics, resetPlaybackVisitorId } from './playback-analytics'

const START = Date.parse('2026-12-01T08:00:00.000Z')

beforeEach(() => {
  vi.useFakeTimers({ now: START })
  posePhone({ family: 'app', platform: 'ios' })
})
afterEach(() => {
  getConsumerSession().clearSession({ notify: false })
  delete window.tavloShell
  window.localStorage.clear()
  vi.useRealTimers()
})

function posePhone(system: { family: string; platform: string }, hasAgreed?: boolean): void {
  // Without a given answer the privacy module is left out altogether, which is a different case
  // from a refusal.
  const privacy = hasAgreed === undefined ? undefined : { hasAgreed: () => hasAgreed }
  window.tavloShell = { ready: Promise.resolve(), modules: { system: { read: () => system }, privacy } }
}

/** A player whose reports go straight to the analytics, as the pages do it. */
function watch(surface: AnalyticsSurface = 'home') {
  const uploaded: AnalyticsSnapshot[] = []
  const analytics = createPlaybackAnalytics(surface, {
    enqueue: (_actor, snapshot) => void uploaded.push(decode(analyticsSnapshotSchema, snapshot)),
  })
  let player: PlayerSnapshot = {
    state: 'preparing',
    mediaId: 'm1',
    mediaGeneration: 1,
    generation: 1,
    firstFrameObserved: false,
    positionSeconds: 0,
    durationSeconds: 0,
    bufferedUntilSeconds: 0,
    isSeeking: false,
    progressSequence: 0,
    failureCode: null,
  }
  // Changes pile up in player, so a report names only what differs from the one before.
  const report = (change: Partial<PlayerSnapshot>, isVisible = true, isHeld = false): void => {
    player = { ...player, ...change }
    analytics.observe(player, isVisible, isHeld)
  }
  // Unlike a plain report, this raises progressSequence along with the position.
  const progress = (positionSeconds: number, isHeld = false): void =>
    report({ positionSeconds, progressSequence: player.progressSequence + 1 }, true, isHeld)
  return {
    analytics,
    uploaded,
    report,
    progress,
    last: () => uploaded.at(-1),
    // The 120 ms between activation and picture are what first_frame_ms shows later.
    start(durationSeconds = 60): void {
      analytics.activate({ releaseId: 'rain', episodeId: 'e1', mediaId: 'm1' })
      vi.advanceTimersByTime(120)
      report({ state: 'playing', firstFrameObserved: true, durationSeconds })
    },
    // Four steps a second; at speed 2 each 250 ms moves the position by 0.5 seconds.
    play(seconds: number, speed = 1): void {
      for (let step = 0; step < seconds * 4; step += 1) {
        vi.advanceTimersByTime(250)
        progress(player.positionSeconds + speed / 4)
      }
    },
    end: (state: PlayerState = 'ended') => report({ state }),
  }
}

it('tells at the start, at the first frame, after 3 seconds and then every 15 what was watched', () => {
  const { start, play, uploaded, analytics } = watch()
  start()
  // After 3 seconds the next milestone is 15, then 30, so 17 seconds give two uploads and the last
  // 2 seconds wait for dispose.
  play(17)
  expect(uploaded.map(({ sequence, watched_ms, first_frame_ms }) => [sequence, watched_ms, first_frame_ms])).toEqual([
    [1, 0, null],
    [2, 0, 120],
    [3, 3000, 120],
    [4, 15_000, 120],
  ])
  expect(uploaded[0]).toMatchObject({
    surface: 'home',
    release_id: 'rain',
    home_preview_source: null,
    platform: 'ios',
    app_version: '1.0.0+139',
    activated_at: '2026-12-01T08:00:00.000Z',
  })
  analytics.dispose()
  expect(uploaded.at(-1)).toMatchObject({ watched_ms: 17_000, end_reason: 'exit', completed: false })
})

it.each<[string, (video: ReturnType<typeof watch>) => void]>([
  ['a seek', ({ report }) => report({ isSeeking: true, positionSeconds: 40 })],
  ['a jump that nobody announced', ({ progress }) => progress(40)],
  ['a held seek bar', ({ progress }) => progress(2.25, true)],
  [
    'a picture that stands still',
    ({ progress, report }) => {
      // The position stays at 2 although the clock has moved on by 250 ms.
      progress(2)
      report({ state: 'buffering' })
    },
  ],
  ['a pause', ({ report }) => report({ state: 'paused' })],
  ['a hidden page', ({ report }) => report({}, false)],
  ['a long silence of the player', () => vi.advanceTimersByTime(5000)],
])('counts no watched time for %s', (_name, interrupt) => {
  const video = watch()
  video.start()
  video.play(2)
  // Up to here 2000 ms are counted. The interruption falls between two steps, and the later
  // progress to 2.5 must not bring the gap back in.
  vi.advanceTimersByTime(250)
  interrupt(video)
  vi.advanceTimersByTime(250)
  video.report({ state: 'playing', isSeeking: false })
  video.progress(2.5)
  video.analytics.dispose()
  expect(video.last()?.watched_ms).toBe(2000)
})

it('counts double speed by the time that it took', () => {
  const { start, play, analytics, last } = watch()
  start()
  play(4, 2)
  // The milestone at 3 seconds was uploaded already; suspend sends the rest, 4000 ms for 8 seconds
  // of video.
  analytics.suspend()
  expect(last()?.watched_ms).toBe(4000)
})

it.each([
  ['right after its last progress', 9.5, 'ended', { completed: true, watched_ms: 9800 }],
  ['long before its end', 5, 'ended', { completed: false, watched_ms: 5000 }],
] as const)('takes a video that ends %s for what it is', (_name, seconds, state, told) => {
  const { start, play, end, analytics, last } = watch('episode')
  start(10)
  play(seconds)
  // An end 300 ms after the progress at 9.5 is near enough to the 10 seconds and counts: 9500 +
  // 300 = 9800. After 5 seconds the same 300 ms are left out.
  vi.advanceTimersByTime(300)
  end(state)
  analytics.finish('exit')
  expect(last()).toMatchObject({ ...told, end_reason: 'ended' })
  expect(last()).not.toHaveProperty('home_preview_source')
})

it('does not take a video for watched to its end when the viewer skipped the last second', () => {
  const { start, play, report, last, analytics } = watch()
  start(10)
  play(9)
  // The seek covers the second from 9 to 10, so the end is reached without being watched.
  report({ isSeeking: true, positionSeconds: 10 })
  report({ isSeeking: false, state: 'ended' })
  analytics.dispose()
  expect(last()).toMatchObject({ completed: false, watched_ms: 9000 })
})

it.each<[string, EndReason, EndReason, PlayerState[]]>([
  ['never showed a picture', 'ended', 'exit', []],
  ['came to its end', 'exit', 'ended', ['playing', 'ended']],
  ['failed', 'swipe', 'error', ['playing', 'failed']],
  ['failed and recovered', 'swipe', 'swipe', ['playing', 'failed', 'playing']],
])('a video that %s and is left by "%s" is told as "%s"', (_name, reason, told, states) => {
  const { analytics, report, last } = watch()
  analytics.activate({ releaseId: 'rain' })
  // With no report at all there is no first frame, so ended turns into exit; playing after failed
  // clears the failure.
  for (const state of states) report({ state, firstFrameObserved: true })
  analytics.finish(reason)
  expect(last()?.end_reason).toBe(told)
})

it('tells a video whose address could not be had as an error', () => {
  const { analytics, last } = watch()
  analytics.activate({ releaseId: 'rain' })
  // dispose gives exit as its reason, but the failure mark wins.
  analytics.markFailed()
  analytics.dispose()
  expect(last()?.end_reason).toBe('error')
})

it('goes on in its session when more is known of the same video, and starts a new one for another', () => {
  const { analytics, uploaded } = watch()
  // With no media id the preview source is held back, so the next call fills all three gaps in one
  // upload. The call after that knows less and changes nothing.
  const id = analytics.activate({ releaseId: 'rain', homePreviewSource: 'trailer' })
  const known = { releaseId: 'rain', episodeId: 'e1', mediaId: 'm1', homePreviewSource: 'trailer' }
  expect([analytics.activate(known), analytics.activate({ releaseId: 'rain' })]).toEqual([id, id])
  expect(uploaded).toHaveLength(2)
  expect(uploaded[1]).toMatchObject({ episode_id: 'e1', media_id: 'm1', home_preview_source: 'trailer' })

  // The episode differs though the media id is equal, and one differing id is enough.
  const other = analytics.activate({ ...known, episodeId: 'e2' })
  expect(uploaded.slice(2)).toMatchObject([
    { session_id: id, end_reason: 'swipe' },
    { session_id: other, sequence: 1 },
  ])
  expect([analytics.currentSessionId('rain'), analytics.currentSessionId('snow')]).toEqual([other, null])
})

it('drops what was watched by somebody who has signed out', () => {
  getConsumerSession().setSession({ accessToken: 'ana' })
  const { start, analytics, uploaded } = watch()
  start()
  // Two uploads so far; with the sign-out the actor stops being current, so dispose finds no
  // session to finish.
  const before = uploaded.length
  getConsumerSession().clearSession()
  analytics.dispose()
  expect(uploaded).toHaveLength(before)
})

it('gives a signed-out viewer a new name on request, and forgets the open session', () => {
  const { analytics, uploaded, last } = watch()
  analytics.activate({ releaseId: 'rain' })
  const visitor = last()?.visitor_id
  expect(resetPlaybackVisitorId()).toBe(true)
  expect(analytics.currentSessionId('rain')).toBeNull()
  analytics.activate({ releaseId: 'rain' })
  // Only the two activations were sent: the old session got no end reason, because its actor was
  // no longer current.
  expect(uploaded).toHaveLength(2)
  expect(last()?.visitor_id).not.toBe(visitor)
})

it.each([
  ['an Android phone whose user has not agreed', { family: 'app', platform: 'android' }, false],
  ['an Android phone that can not be asked', { family: 'app', platform: 'android' }, undefined],
  ['an unknown phone', { family: 'app', platform: 'symbian' }, true],
])('records nothing on %s', (_name, system, hasAgreed) => {
  // The unknown phone has its agreement, so its platform alone stops the recording.
  posePhone(system, hasAgreed)
  const { analytics, uploaded } = watch()
  expect([analytics.activate({ releaseId: 'rain' }), uploaded]).toEqual([null, []])
})

it.each([
  ['once, to the player that it was meant for', 'home-1', 'e1', 0, true],
  ['not for another episode', 'home-1', 'e2', 0, false],
  ['not after a minute', 'home-1', 'e1', 60_000, false],
])('hands the viewing in the feed over %s', (_name, sessionId, episodeId, afterMs, isGiven) => {
  expect(stashHomePlaybackHandoff('home-1', 'rain', 'e1')).toBe('home-1')
  // A wrong session id leaves the handoff waiting, while a wrong episode or a late call uses it
  // up, so the last line gets null in each case.
  expect(takeHomePlaybackHandoff('home-0', 'rain', 'e1')).toBeNull()
  // At exactly 60000 ms the handoff has expired already.
  vi.advanceTimersByTime(afterMs)
  expect(takeHomePlaybackHandoff(sessionId, 'rain', episodeId)?.sessionId).toBe(isGiven ? 'home-1' : undefined)
  expect(takeHomePlaybackHandoff('home-1', 'rain', 'e1')).toBeNull()
})
