/*
 * Checks the three steps from video positions to a report: judging one step, joining steps into
 * stretches, and cutting a stretch to the life of its grant. No timers are needed, as each time is
 * passed in.
 */
import { expect, it } from 'vitest'
import { createPlayedIntervals, isPlayingStep, toServerInterval } from './played-intervals'

// After 1000 ms the video may have moved by 187.5 to 3250 ms, so 190 passes and 100 does not.
it.each([
  ['normal speed', 1000, 1000, true],
  ['triple speed', 1000, 3250, true],
  ['a jump', 1000, 3300, false],
  ['a slow start', 1000, 190, true],
  ['a stalled picture', 1000, 100, false],
  ['a way back', 1000, -1000, false],
  ['a long silence', 2600, 2600, false],
])('%s: %i ms that moved the video by %i ms', (_name, elapsedMs, advanceMs, isPlaying) => {
  const from = { atMs: 500, positionMs: 9000 }
  expect(isPlayingStep(from, { atMs: 500 + elapsedMs, positionMs: 9000 + advanceMs })).toBe(isPlaying)
})

it('joins what played without a break, and nothing else', () => {
  const played = createPlayedIntervals()
  // The repeated second is a second report of the same position, which must neither count nor
  // break the stretch.
  for (const second of [0, 1, 1, 2]) played.record(1000 * second, 1000 * second)
  played.record(3000, 50_000)
  played.record(4000, 51_000)
  played.endStretch()
  played.record(5000, 52_000)
  played.record(6000, 53_000)
  expect(played.lengthMs()).toBe(4000)
  const stretches = played.take(9).map(({ start, end }) => [start.atMs, end.atMs, start.positionMs, end.positionMs])
  expect(stretches).toEqual([
    [0, 2000, 0, 2000],
    [3000, 4000, 50_000, 51_000],
    [5000, 6000, 52_000, 53_000],
  ])
  expect(played.lengthMs()).toBe(0)
})

it.each([
  ['lies within the grant', 1000, 9000, [2000, 4000, 500, 2500]],
  ['began before the grant', 3000, 9000, [3000, 4000, 1500, 2500]],
  ['went on after it', 1000, 2500, [2000, 2500, 500, 1000]],
  ['lies before it', 4000, 9000, null],
])('a stretch that %s is told as %s', (_name, issuedAtMs, expiresAtMs, told) => {
  // With the offset 1900.5 the stretch runs from 2000.5 to 4000.5, rounded down to 2000 and 4000.
  const interval = { start: { atMs: 100, positionMs: 500 }, end: { atMs: 2100, positionMs: 2500 } }
  expect(toServerInterval(interval, 1900.5, { issuedAtMs, expiresAtMs })).toEqual(told)
})
