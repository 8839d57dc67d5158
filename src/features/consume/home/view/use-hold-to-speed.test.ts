/*
 * Checks useHoldToSpeed through its two outputs, the playback rate and whether a tap is to be
 * ignored. Each test starts a touch, moves fake time past or short of the 400 ms threshold, and
 * then ends or disturbs the hold.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { effectScope, nextTick, ref, type EffectScope } from 'vue'
import { emitAppVisibility } from '@/platform/app-visibility'
import { useHoldToSpeed } from './use-hold-to-speed'

let scope: EffectScope
beforeEach(() => {
  vi.useFakeTimers()
  scope = effectScope()
})
afterEach(() => {
  emitAppVisibility('visible')
  scope.stop()
  vi.useRealTimers()
})

function show() {
  const surface = ref<string | null>('video-1')
  const isLandscape = ref(false)
  const hold = scope.run(() =>
    useHoldToSpeed(
      () => surface.value,
      () => isLandscape.value,
    ),
  )
  if (!hold) throw new Error('The scope has ended')
  return { surface, isLandscape, hold }
}

const pass = (ms: number) => vi.advanceTimersByTime(ms)
/**
 * Only the coordinates that the gesture reads are filled in.
 */
const touch = (...points: [x: number, y: number][]) =>
  ({ touches: points.map(([clientX, clientY]) => ({ clientX, clientY })) }) as unknown as TouchEvent

it('plays at double speed while a finger rests, and takes its leaving for no tap', () => {
  const { hold } = show()
  hold.start(touch([100, 100]))
  pass(399)
  expect(hold.rate.value).toBe(1)
  pass(51)
  expect([hold.rate.value, hold.suppressTap()]).toEqual([2, true])
  hold.end()
  expect([hold.rate.value, hold.suppressTap()]).toEqual([1, true])
  // Another finger is another tap.
  hold.start(touch([100, 100]))
  expect(hold.suppressTap()).toBe(false)
})

it('leaves a short touch alone', () => {
  const { hold } = show()
  hold.start(touch([100, 100]))
  pass(300)
  hold.end()
  pass(1000)
  expect([hold.rate.value, hold.suppressTap()]).toEqual([1, false])
})

// The tolerance is 10 px and includes its limit: a move by 11 ends the speed, while one by 6 and 8
// is exactly 10 away and keeps it.
it.each([
  ['slides away', 1, (held: ReturnType<typeof show>) => held.hold.move(touch([100, 111]))],
  ['gets company', 1, ({ hold }) => hold.move(touch([100, 100], [200, 200]))],
  ['trembles', 2, ({ hold }) => hold.move(touch([106, 108]))],
  ['rests on a video that stops', 1, ({ surface }) => (surface.value = null)],
  ['rests on what has become another video', 1, ({ surface }) => (surface.value = 'video-2')],
  ['holds a phone that turns', 1, ({ isLandscape }) => (isLandscape.value = true)],
  ['leaves the app', 1, () => emitAppVisibility('hidden')],
] satisfies [string, number, (held: ReturnType<typeof show>) => unknown][])(
  'when the finger %s, the speed is %i',
  async (_name, rate, happen) => {
    const held = show()
    held.hold.start(touch([100, 100]))
    pass(450)
    happen(held)
    // The turned phone is noticed by a watcher, which has to run before the rate is read.
    await nextTick()
    expect(held.hold.rate.value).toBe(rate)
    // At any speed, this touch was no tap.
    held.hold.end()
    // A disturbance resets the rate but not the fact that a hold took place, so end still starts
    // the 350 ms without taps.
    expect(held.hold.suppressTap()).toBe(true)
    pass(350)
    expect(held.hold.suppressTap()).toBe(false)
  },
)
