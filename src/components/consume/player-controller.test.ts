/*
 * Drives a PlayerController by hand through a stub adapter, with no real surface behind it.
 * Commands that reach the adapter become lines in a log, while the surface stays silent until a
 * test reports for it. Reports usually go through a helper that stamps them with the present
 * generation; the test about a replaced source calls the surface directly, so that it can use an
 * old number. Checked are the snapshot, what listeners heard and the order of the log. Time is
 * faked, since progress reaches listeners through a throttle.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { PlayerController } from './player-controller'
import { isTapAwaited } from './player-states'
import type { PlayerBindingRequest, PlayerSnapshot, SurfaceEvent, SurfaceReport } from './player-types'
import { START_REFUSED } from './video-error-code'

const rain: PlayerBindingRequest = {
  mediaId: 'rain',
  sourceUrl: 'https://media.tavlo.test/rain.mp4',
  mediaGeneration: 3,
}

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

/** A player with a surface that does nothing by itself; the test reports for it. */
function openPlayer() {
  const log: string[] = []
  // Tests change this object after the player exists: isBroken makes the next bind throw, and tell
  // becomes the player's own listener once the constructor subscribes.
  const surface = { isBroken: false, tell: (_event: SurfaceEvent): void => undefined }
  const player = new PlayerController({
    bind({ generation }) {
      log.push(`bind ${generation}`)
      if (surface.isBroken) throw new Error('no surface')
    },
    unbind: () => log.push('unbind'),
    play: () => log.push('play'),
    pause: () => log.push('pause'),
    seek: (positionSeconds, playFromThere) => log.push(`seek ${positionSeconds}${playFromThere ? ' and play' : ''}`),
    dispose: () => log.push('dispose'),
    subscribe(listener) {
      surface.tell = listener
      return () => void (surface.tell = () => undefined)
    },
  })
  const report = (...reports: SurfaceReport[]): void =>
    reports.forEach((event) => surface.tell({ ...event, mediaId: 'rain', generation: player.getSnapshot().generation }))
  return { player, surface, report, log }
}

const says = (type: 'ready' | 'playing' | 'paused' | 'ended' | 'buffering'): SurfaceReport => ({ type })
const progress = (positionSeconds: number, durationSeconds = 60, bufferedUntilSeconds = 0): SurfaceReport => ({
  type: 'progress',
  positionSeconds,
  durationSeconds,
  bufferedUntilSeconds,
})
const refused: SurfaceReport = { type: 'failed', code: 'http_403' }

// Reports run in order against a player that was just bound, and only the named fields are
// compared. Buffering ends when the position grows: 12 after 12 stays buffering, 12.1 plays. A
// length of 0 keeps the known 60, and a buffer end of 3 at position 5 is raised to 5. After the
// failure progress(13) is dropped, so the position stays 12 and the sequence 1.
it.each<[string, SurfaceReport[], Partial<PlayerSnapshot>]>([
  ['a late "ready" of a playing video', [says('playing'), says('ready')], { state: 'playing' }],
  ['a pause after the end', [says('playing'), says('ended'), says('paused')], { state: 'ended' }],
  ['playing again after the end', [says('playing'), says('ended'), says('playing')], { state: 'playing' }],
  [
    'anything after a failure',
    [says('playing'), progress(12), refused, says('playing'), progress(13)],
    { state: 'failed', failureCode: 'http_403', positionSeconds: 12, progressSequence: 1 },
  ],
  ['buffering in one place', [progress(12), says('buffering'), progress(12)], { state: 'buffering' }],
  ['buffering that moves on', [progress(12), says('buffering'), progress(12.1)], { state: 'playing' }],
  ['a length that got lost', [progress(1, 60), progress(2, 0)], { positionSeconds: 2, durationSeconds: 60 }],
  ['a buffer that lags behind', [progress(5, 60, 3)], { bufferedUntilSeconds: 5 }],
  ['a surface that lost its place', [progress(12), { type: 'buffering', positionSeconds: 0 }], { positionSeconds: 12 }],
  ['a place that is no number', [{ type: 'buffering', positionSeconds: Number.NaN }], { positionSeconds: 0 }],
  ['the place of a failure', [progress(12), { ...refused, positionSeconds: 14 }], { positionSeconds: 14 }],
  [
    'a second first frame',
    [
      { type: 'first-frame', positionSeconds: 0.2 },
      { type: 'first-frame', positionSeconds: 9 },
    ],
    { state: 'preparing', firstFrameObserved: true, positionSeconds: 0.2 },
  ],
])('takes %s for what it is', (_name, reports, expected) => {
  const { player, report } = openPlayer()
  player.bind(rain)
  report(...reports)
  expect(player.getSnapshot()).toMatchObject(expected)
})

it('lets a replaced source change nothing', () => {
  const { player, surface, report } = openPlayer()
  player.bind(rain)
  report(says('playing'), progress(12))
  // The same media is bound again, so the number alone tells the old surface's reports from the
  // new one's.
  player.bind(rain)
  const before = player.getSnapshot()
  expect(before).toMatchObject({ state: 'preparing', generation: 2, positionSeconds: 0 })
  surface.tell({ type: 'playing', mediaId: 'rain', generation: 1 })
  surface.tell({ type: 'playing', mediaId: 'night', generation: 2 })
  expect(player.getSnapshot()).toBe(before)
})

it('shows where a seek goes before the surface gets there, first frames included', () => {
  const { player, report, log } = openPlayer()
  player.bind(rain)
  expect(player.seek(30)).toBe(false)
  report(says('ready'))
  expect([-1, Number.NaN, Number.POSITIVE_INFINITY].map((target) => player.seek(target))).toEqual([false, false, false])
  expect(player.seek(30, true)).toBe(true)
  // The frame at 0.1 lies before the target. It counts as the first frame, but the position stays
  // at 30.
  report({ type: 'first-frame', positionSeconds: 0.1 })
  expect(player.getSnapshot()).toMatchObject({ positionSeconds: 30, isSeeking: true })
  report({ type: 'seeked', positionSeconds: 29.9 })
  expect(player.getSnapshot()).toMatchObject({ state: 'ready', positionSeconds: 29.9, isSeeking: false })
  expect(log).toEqual(['bind 1', 'seek 30 and play'])
})

it('tells of progress four times a second, and at once when the length is known or playing goes on', () => {
  const { player, report } = openPlayer()
  const heard: string[] = []
  player.bind(rain)
  player.subscribe(({ state, positionSeconds }) => heard.push(`${state} ${positionSeconds}`))
  // State reports skip the throttle, so "playing 0" is heard without opening a window.
  report(says('playing'))
  for (let step = 1; step <= 10; step += 1) {
    report(progress(step))
    vi.advanceTimersByTime(10)
  }
  // Progress 1 is heard at once because it makes the length known. Progress 2 arrives 10 ms later
  // and sets a timer for the remaining 240 ms; 3 to 10 only replace the snapshot that this timer
  // will show.
  expect(heard).toEqual(['playing 0', 'playing 1'])
  vi.advanceTimersByTime(150)
  expect(heard.splice(0)).toEqual(['playing 0', 'playing 1', 'playing 10'])
  expect(player.getSnapshot().progressSequence).toBe(10)

  // Position 11 ends the buffering and 12 brings a new length, so both are urgent. Position 13 has
  // to wait, and unbinding cancels its timer.
  report(says('buffering'), progress(11), progress(12, 61), progress(13, 61))
  expect(heard.splice(0)).toEqual(['buffering 10', 'playing 11', 'playing 12'])
  player.unbind()
  vi.advanceTimersByTime(1000)
  expect(heard).toEqual(['idle 0'])
})

it('announces a source before its surface, and fails with a surface that refuses it', () => {
  const { player, surface, log } = openPlayer()
  // Listeners and adapter write into the same log, which makes their order comparable.
  player.subscribe(({ state, generation }) => log.push(`${state} ${generation}`))
  player.bind(rain)
  surface.isBroken = true
  expect(() => player.bind(rain)).toThrow('player adapter bind failed')
  expect(log).toEqual(['preparing 1', 'bind 1', 'preparing 2', 'bind 2', 'failed 2'])
  expect(player.getSnapshot().failureCode).toBe('bind_failed')
})

it('takes a start that the phone refused for a pause, which the next order ends', () => {
  const { player, report, log } = openPlayer()
  player.bind(rain)
  // A refused start becomes "paused" with its code kept. The log has no "pause", because only a
  // real failure makes the controller pause the surface.
  report(says('ready'), { type: 'failed', code: START_REFUSED })
  expect(isTapAwaited(player.getSnapshot())).toBe(true)
  expect(player.play()).toBe(true)
  report(says('playing'))
  expect(player.getSnapshot()).toMatchObject({ state: 'playing', failureCode: null })
  expect(log).toEqual(['bind 1', 'play'])
})

it('leaves a failed surface paused', () => {
  const { player, report, log } = openPlayer()
  player.bind(rain)
  report(refused)
  expect([player.play(), player.pause(), player.seek(1)]).toEqual([false, false, false])
  // This "pause" was given by the controller when the failure came in; the refused play, pause and
  // seek add nothing.
  expect(log).toEqual(['bind 1', 'pause'])
})

// The first two sources have two faults, and the message shows which check comes first. 2 ** 53 is
// one above the largest safe integer.
it.each<[Partial<PlayerBindingRequest>, string]>([
  [{ mediaId: ' ', mediaGeneration: 0 }, 'player mediaId is required'],
  [{ mediaGeneration: 2 ** 53, sourceUrl: '' }, 'player mediaGeneration must be a positive safe integer'],
  [{ sourceUrl: ' ' }, 'player sourceUrl is required'],
])('refuses the source %o and keeps what it has', (changes, message) => {
  const { player, log } = openPlayer()
  player.bind(rain)
  expect(() => player.bind({ ...rain, ...changes })).toThrow(message)
  expect(player.getSnapshot()).toMatchObject({ state: 'preparing', generation: 1 })
  expect(log).toEqual(['bind 1'])
})

it('ends once, and tells latecomers so', () => {
  const { player, report, log } = openPlayer()
  const heard: string[] = []
  player.bind(rain)
  // Position 12 is told at once with the new length, while 13 leaves a timer open that dispose has
  // to cancel.
  report(says('playing'), progress(12), progress(13))
  player.subscribe(({ state }) => heard.push(state))
  player.dispose()
  player.dispose()
  vi.advanceTimersByTime(1000)
  // Disposing changes the state alone, so the last position is still there for a listener that
  // comes later.
  player.subscribe(({ state, positionSeconds }) => heard.push(`${state} at ${positionSeconds}`))
  expect(heard).toEqual(['disposed', 'disposed at 13'])
  expect(log).toEqual(['bind 1', 'dispose'])
  expect([player.unbind(), player.play()]).toEqual([false, false])
  expect(() => player.bind(rain)).toThrow('player controller is disposed')
})
