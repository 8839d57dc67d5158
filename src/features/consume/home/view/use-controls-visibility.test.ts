import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { effectScope, nextTick, reactive, type EffectScope } from 'vue'
import { useControlsVisibility } from './use-controls-visibility'

let scope: EffectScope
beforeEach(() => {
  vi.useFakeTimers()
  scope = effectScope()
})
afterEach(() => {
  scope.stop()
  vi.useRealTimers()
})

/**
 * By default the video is active and paused, so the controls start out visible with the
 * five-second timer running.
 */
function show(change: Record<string, unknown> = {}) {
  const video = reactive({ active: true, paused: true, held: false, key: 'one', ...change })
  const togglePlayback = vi.fn<() => void>()
  const controls = scope.run(() =>
    useControlsVisibility({
      active: () => video.active,
      paused: () => video.paused,
      held: () => video.held,
      presentationKey: () => video.key,
      togglePlayback,
    }),
  )
  if (!controls) throw new Error('The scope has ended')
  return { video, controls, togglePlayback, isVisible: () => controls.visible.value }
}

const pass = (ms: number) => vi.advanceTimersByTime(ms)

it('hides after a tap, once no second one can follow', () => {
  const { controls, isVisible } = show()
  controls.tapSurface()
  pass(279)
  expect(isVisible()).toBe(true)
  pass(1)
  expect(isVisible()).toBe(false)
})

it('pauses the video with two quick taps, and leaves the controls as they were', () => {
  const { controls, togglePlayback, isVisible } = show()
  controls.tapSurface()
  pass(200)
  controls.tapSurface()
  // The second tap comes at 200 ms, finds the first one's 280 ms timer pending and clears it, so
  // playback toggles and visibility doesn't.
  pass(1000)
  expect([togglePlayback.mock.calls.length, isVisible()]).toEqual([1, true])
})

it('hides after five seconds without the viewer, and not while something keeps the controls', async () => {
  const { controls, video, isVisible } = show()
  pass(4000)
  controls.keepVisibleForInteraction()
  // This reaches 8999 ms in all; the controls are still there because the interaction at 4000 ms
  // restarted the five seconds.
  pass(4999)
  expect(isVisible()).toBe(true)
  video.held = true
  await nextTick()
  pass(60_000)
  expect(isVisible()).toBe(true)
  video.held = false
  await nextTick()
  pass(4999)
  expect(isVisible()).toBe(true)
  pass(1)
  expect(isVisible()).toBe(false)
  // A drawer that closes brings them back.
  video.held = true
  // Without a tick between the two changes, the watcher would see held unchanged and not run.
  await nextTick()
  video.held = false
  await nextTick()
  expect(isVisible()).toBe(true)
})

it('shows the controls of a video that begins paused, and none over one that plays', async () => {
  const { video, isVisible } = show({ paused: false })
  expect(isVisible()).toBe(false)
  // The new key is what makes the composable read `paused` again; a change of `paused` alone isn't
  // watched.
  Object.assign(video, { key: 'two', paused: true })
  await nextTick()
  expect(isVisible()).toBe(true)
  Object.assign(video, { key: 'three', paused: false })
  await nextTick()
  expect(isVisible()).toBe(false)
  // Upright, they are always there.
  video.active = false
  await nextTick()
  expect(isVisible()).toBe(true)
})

it('doesn’t take the touch on the play button for a tap on the video as well', () => {
  const { controls, togglePlayback, isVisible } = show()
  controls.playFromControl()
  controls.tapSurface()
  pass(1000)
  expect([togglePlayback.mock.calls.length, isVisible()]).toEqual([1, true])
  controls.tapSurface()
  pass(280)
  expect(isVisible()).toBe(false)
})
