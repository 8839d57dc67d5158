/*
 * Checks useVideoPresentation on an imitation phone whose frame takes its width and height from
 * whether the phone is turned. Tests call show, which runs the composable in an effect scope, then
 * change the item, the surface or the phone's answer and move fake time on with pass. The results
 * are read from the returned refs, the toast and the count of lock requests. The shell has to be
 * set up before show, since the composable asks at setup whether the phone can be turned.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { effectScope, nextTick, shallowRef, type EffectScope } from 'vue'
import { setAppFrame } from '@/platform/frame'
import { messages } from '@/platform/messages/message-state'
import type { OrientationModule } from '@/platform/shell'
import { useVideoPresentation, type VideoPresentationOptions } from './video-presentation'

const PORTRAIT = { width: 720, height: 1280 }
const LANDSCAPE = { width: 1920, height: 1080 }

/**
 * 'stays' lets the lock succeed without turning the frame, and 'refuses' makes it reject. Requests
 * are counted before the answer is chosen, so a refused one counts too.
 */
const phone = { isTurned: false, requests: 0, answer: 'turns' as 'turns' | 'stays' | 'refuses' }
const orientation: OrientationModule = {
  async lock(wanted) {
    phone.requests += 1
    if (phone.answer === 'refuses') throw new Error('refused')
    if (phone.answer === 'turns') phone.isTurned = wanted === 'landscape-primary'
  },
  isFullScreen: () => false,
  setFullScreen: () => undefined,
}
let scope: EffectScope

beforeEach(() => {
  vi.useFakeTimers()
  vi.spyOn(console, 'warn').mockReturnValue()
  Object.assign(phone, { isTurned: false, requests: 0, answer: 'turns' })
  window.tavloShell = { ready: Promise.resolve(), modules: { orientation } }
  const frame = document.createElement('div')
  // Getters, because the size has to follow a lock: 390 by 844 upright, 844 by 390 turned.
  Object.defineProperty(frame, 'clientWidth', { get: () => (phone.isTurned ? 844 : 390) })
  Object.defineProperty(frame, 'clientHeight', { get: () => (phone.isTurned ? 390 : 844) })
  setAppFrame(frame)
  scope = effectScope()
})

afterEach(async () => {
  // Stopping the scope calls landscape.leave, so it comes first, while shell, frame and fake
  // timers are still there for a turn back.
  scope.stop()
  await vi.runAllTimersAsync()
  messages.hideToast()
  setAppFrame(null)
  delete window.tavloShell
  vi.useRealTimers()
})

function show(sourceSize?: { width: number; height: number }, options?: VideoPresentationOptions) {
  const item = shallowRef('item-1')
  const surface = shallowRef({ surfaceId: 'video-1', sourceSize })
  const view = scope.run(() => useVideoPresentation(surface, item, options))
  if (!view) throw new Error('The scope has ended')
  return { item, surface, view }
}

const toast = () => messages.state.toast?.text
const pass = (ms: number) => vi.advanceTimersByTimeAsync(ms)

it.each([
  ['a portrait video fills the window', PORTRAIT, 'cover', null],
  ['a landscape video can be turned', LANDSCAPE, 'contain', 1920 / 1080],
  ['a square video is shown whole', { width: 9, height: 9 }, 'contain', null],
  ['a video of unknown size is shown whole', undefined, 'contain', null],
])('%s', (_name, size, fit, ratio) => {
  const { view } = show(size)
  expect([view.fit.value, view.landscapeRatio.value]).toEqual([fit, ratio])
})

it('believes the size that the video itself tells, but not that of another video', () => {
  const { view } = show(PORTRAIT)
  view.readVideoSize('video-0', LANDSCAPE)
  // No ratio comes of a width of 0, so this size is dropped although the surface is the right one.
  view.readVideoSize('video-1', { width: 0, height: 100 })
  expect(view.fit.value).toBe('cover')
  view.readVideoSize('video-1', LANDSCAPE)
  expect(view.landscapeRatio.value).toBeCloseTo(1.78)
})

it('offers no turning where the phone has none', () => {
  window.tavloShell = undefined
  const { view } = show(LANDSCAPE)
  view.enterLandscape()
  const seen = [view.enabled.value, view.fullscreen.value, view.landscapeRatio.value, view.posterFitFor('item-1')]
  expect(seen).toEqual([false, false, null, undefined])
})

// A refusal is known as soon as the promise rejects, so 0 ms are enough. A lock that succeeds
// while the frame stays 390 wide is found out only with time.
it.each([
  ['says that it has turned but stays upright', 'stays', 1500],
  ['refuses to turn', 'refuses', 0],
] as const)('goes back to the upright window when the phone %s', async (_name, answer, afterMs) => {
  const { view } = show(LANDSCAPE)
  phone.answer = answer
  view.enterLandscape()
  expect(view.fullscreen.value).toBe(true)
  await pass(afterMs)
  expect([view.fullscreen.value, toast()]).toEqual([false, '暂时无法切换横屏'])
})

it('stays turned while the phone does not turn back, and lets the viewer try again', async () => {
  const { view } = show(LANDSCAPE)
  view.enterLandscape()
  await pass(2000)
  phone.answer = 'refuses'
  // The second call joins the exit under way: one request to enter and one to leave make the 2
  // counted below.
  expect([view.exitLandscape(), view.exitLandscape()]).toEqual([true, true])
  await pass(0)
  expect([view.fullscreen.value, toast(), phone.requests]).toEqual([true, '暂时无法退出横屏', 2])
  phone.answer = 'turns'
  view.exitLandscape()
  await pass(0)
  expect([view.fullscreen.value, phone.isTurned, view.exitLandscape()]).toEqual([false, false, false])
})

it.each([
  ['ends with the next item of the feed', false],
  ['goes on with the next episode', true],
])('the turned window %s', async (_name, keepLandscapeOnEpisodeChange) => {
  const { view, item } = show(LANDSCAPE, { keepLandscapeOnEpisodeChange })
  view.enterLandscape()
  await pass(0)
  item.value = 'item-2'
  await pass(0)
  expect([view.fullscreen.value, phone.isTurned]).toEqual([keepLandscapeOnEpisodeChange, keepLandscapeOnEpisodeChange])
  // An upright phone has had its failure told after 1500 ms, so a late complaint would show by
  // now.
  await pass(1500)
  expect(toast()).toBeUndefined()
})

it('turns the phone upright when the page goes away', async () => {
  const { view } = show(LANDSCAPE)
  view.enterLandscape()
  await pass(0)
  scope.stop()
  await pass(0)
  expect(phone.isTurned).toBe(false)
})

it('remembers how the last 24 videos were shown, each by its own video', async () => {
  const { view, item, surface } = show(PORTRAIT)
  item.value = 'item-2'
  // The watcher now offers item-2 together with video-1, which already belongs to item-1, so no
  // fit is noted for item-2.
  await nextTick()
  // Its own video has not come yet.
  expect([view.posterFitFor('item-1'), view.posterFitFor('item-2')]).toEqual(['cover', undefined])
  // Items 1 to 25 make 25 records, one more than are kept, so item-1 drops out and item-2 is the
  // oldest left. The tick in each round lets the recording watcher run; without it only the last
  // item would be noted.
  for (let count = 2; count <= 25; count += 1) {
    item.value = `item-${count}`
    surface.value = { surfaceId: `video-${count}`, sourceSize: LANDSCAPE }
    await nextTick()
  }
  const fits = ['item-1', 'item-2', 'item-25'].map(view.posterFitFor)
  expect(fits).toEqual([undefined, 'contain', 'contain'])
})
