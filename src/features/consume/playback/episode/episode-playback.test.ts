/*
 * Drives a whole episode player with fake time and compares the last order that its video surface
 * got with what the viewer should see. Tests feed in descriptors, visibility and network through
 * the public methods, and player events such as ready, waiting and ended through the surface's
 * handlers. Time has to be advanced by hand: binding starts the video in a timer, so even an
 * immediate start needs a step of zero milliseconds.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { lastOrder, openEpisodePlayer, playAt, sampleEpisode } from '../../../../../tests/support/episode-playback'
import { emitAppVisibility } from '@/platform/app-visibility'
import type { EpisodePlayback } from './episode-playback'

beforeEach(() => void vi.useFakeTimers({ now: Date.parse('2026-12-01T08:00:00Z') }))
afterEach(() => void vi.useRealTimers())

const pass = (ms: number) => vi.advanceTimersByTimeAsync(ms)

async function watch(positionSeconds: number): Promise<EpisodePlayback> {
  const playback = openEpisodePlayer()
  playback.bindDescriptor(sampleEpisode())
  await pass(0)
  // The start timer has to run before the position is reported, and the 250 ms afterwards count
  // for tests that measure a standstill.
  playAt(playback, positionSeconds)
  await pass(250)
  return playback
}

it('starts at once, and later in the video only when that place can be reached', async () => {
  const playback = openEpisodePlayer()
  playback.bindDescriptor(sampleEpisode())
  await pass(0)
  expect(lastOrder(playback)).toBe('rain-540p-1: play')
  playback.bindDescriptor(sampleEpisode(), 42)
  await pass(1000)
  // A start at 42 isn't played by the timer: the place stays pending until the surface reports
  // ready, however much time passes.
  expect(lastOrder(playback)).toBe('rain-540p-1: wait')
  playback.surface.value?.handlers.ready()
  expect(lastOrder(playback)).toBe('rain-540p-1: play from 42')
})

// The last two columns are the message and whether a second try is offered. Of the refusals passed
// to markUnavailable only release_unavailable leaves one; forbidden, missing_identity and a
// deleted work are final.
it.each<[string, (playback: EpisodePlayback) => unknown, string, boolean]>([
  ['no episode is known', () => undefined, '播放资源不可用', false],
  [
    'there is no network',
    (playback) => {
      playback.setNetwork('offline')
      playback.bindDescriptor(sampleEpisode())
    },
    '网络已断开，无法继续播放',
    true,
  ],
  [
    'the network has come back',
    (playback) => {
      playback.setNetwork('offline')
      playback.bindDescriptor(sampleEpisode())
      // Nothing was bound while offline, so the return of the network has no episode to start;
      // only the message changes.
      playback.setNetwork('online')
    },
    '暂不可播放',
    true,
  ],
  [
    'the clock of the phone is ahead',
    (playback) => playback.bindDescriptor(sampleEpisode({ lifetimeMs: -1 })),
    '暂不可播放',
    true,
  ],
  [
    'no quality fits',
    (playback) => playback.bindDescriptor(sampleEpisode({ qualities: ['240p'] })),
    '暂不可播放',
    true,
  ],
  ['it may not be watched', (playback) => playback.markUnavailable('forbidden'), '当前剧集无法观看', false],
  ['the work was withdrawn', (playback) => playback.markUnavailable('gone', 'deleted'), '作品已下架', false],
  ['the link names no work', (playback) => playback.markUnavailable('missing_identity'), '播放资源不可用', false],
  ['the server fails', (playback) => playback.markUnavailable('release_unavailable'), '播放资源不可用', true],
])('says why nothing plays when %s', (_name, happen, message, canRetry) => {
  const playback = openEpisodePlayer()
  happen(playback)
  expect(lastOrder(playback)).toBe('no video')
  expect(playback.snapshot.value).toMatchObject({ message, canRetry, showLoading: false })
})

it('stands still behind a list that hides it, and goes on where it was, unless its viewer has paused it', async () => {
  const playback = await watch(12)
  const orders = [true, false].map((isCovered) => {
    playback.setCovered(isCovered)
    return lastOrder(playback)
  })
  // From here the pause is the viewer's, and uncovering the page must not undo it.
  playback.pausePlayback()
  playback.setCovered(true)
  playback.setCovered(false)
  expect([...orders, lastOrder(playback)]).toEqual(['pause', 'play', 'pause'].map((order) => `rain-540p-1: ${order}`))
})

it('plays no full episodes in a browser, and offers no second try there', () => {
  const playback = openEpisodePlayer({ host: 'browser' })
  // A browser host lacks the full-player capability, on which both playing and the offer of a
  // retry depend.
  expect(playback.bindDescriptor(sampleEpisode())).toBe(false)
  const message = 'H5 仅提供预览承接，完整播放请打开 App'
  expect(playback.snapshot.value).toMatchObject({ message, canRetry: false })
})

it('frees a video that says it plays and stands still, but not again before it has moved', async () => {
  const playback = await watch(12.5)
  const isFreedWithin = async (ms: number): Promise<boolean> => {
    const before = playback.surface.value
    await pass(ms)
    return playback.surface.value !== before
  }
  // watch already let 250 ms go by at this place, so 4749 make 4999 and the next one completes the
  // five seconds.
  expect(await isFreedWithin(4749)).toBe(false)
  expect(await isFreedWithin(1)).toBe(true)
  playback.surface.value?.handlers.ready()
  expect(lastOrder(playback)).toBe('rain-540p-1: play from 12.5')
  // After a rebind at 12.5 the next one needs two seconds of progress: 14.4 is only 1.9 further
  // and is left alone, 14.5 is freed again.
  for (const position of [12.5, 14.4]) {
    playAt(playback, position)
    expect(await isFreedWithin(60_000)).toBe(false)
  }
  playAt(playback, 14.5)
  expect(await isFreedWithin(5000)).toBe(true)
})

it('steps down at the same place when the network can not keep up', async () => {
  const playback = await watch(20)
  playback.surface.value?.handlers.waiting()
  // 1400 ms stay below the 1500 that one stall may last, and the second stall counts from nothing:
  // 1400 and 1499 aren't added up.
  await pass(1400)
  playAt(playback, 20.5)
  // Shorter than the five seconds after which a standstill would be freed, so the surface isn't
  // replaced here.
  await pass(3000)
  playback.surface.value?.handlers.waiting()
  await pass(1499)
  expect(lastOrder(playback)).toBe('rain-540p-1: play')
  await pass(1)
  playback.surface.value?.handlers.ready()
  expect(lastOrder(playback)).toBe('rain-360p-1: play from 20.5')
})

it('stays paused after a loss of the network until the viewer goes on', async () => {
  const playback = await watch(20)
  playback.setNetwork('offline')
  playback.surface.value?.handlers.pause()
  playback.setNetwork('online')
  // The second gives a late restart time to show itself; none may come, as a loss of the network
  // counts like a pause by the viewer.
  await pass(1000)
  expect(lastOrder(playback)).toBe('rain-540p-1: pause')
  playback.togglePlayback()
  expect(lastOrder(playback)).toBe('rain-540p-1: play')
})

it.each<[string, (playback: EpisodePlayback, isVisible: boolean) => void]>([
  ['page', (playback, isVisible) => playback.setPageVisible(isVisible)],
  ['app', (_playback, isVisible) => emitAppVisibility(isVisible ? 'visible' : 'hidden')],
])('plays only while the %s is seen, and not when the viewer had paused', async (_name, show) => {
  const playback = await watch(20)
  show(playback, false)
  expect(lastOrder(playback)).toBe('rain-540p-1: pause')
  show(playback, true)
  expect(lastOrder(playback)).toBe('rain-540p-1: play')
  playback.togglePlayback()
  show(playback, false)
  show(playback, true)
  expect(lastOrder(playback)).toBe('rain-540p-1: pause')
})

// The last column tells whether the episode may start by itself. In the last case the app is
// visible again before the descriptor arrives, and the episode still waits: leaving once cancels
// the carry-over.
it.each<[string, (playback: EpisodePlayback) => void, boolean]>([
  ['goes on by itself', (playback) => playback.markLoading({ continuePlayback: true }), true],
  [
    'waits when nobody sees it',
    (playback) => {
      playback.setPageVisible(false)
      playback.markLoading({ continuePlayback: true })
    },
    false,
  ],
  [
    'waits when the viewer leaves the page meanwhile',
    (playback) => {
      playback.markLoading({ continuePlayback: true })
      playback.setPageVisible(false)
    },
    false,
  ],
  [
    'waits when the viewer leaves the app meanwhile',
    (playback) => {
      playback.markLoading({ continuePlayback: true })
      emitAppVisibility('hidden')
      emitAppVisibility('visible')
    },
    false,
  ],
])('the next episode %s', async (_name, load, autoplay) => {
  const playback = await watch(59)
  load(playback)
  playback.bindDescriptor(sampleEpisode({ name: 'night' }))
  // The page is shown in every case, so a pause can come only from the cancelled carry-over and
  // not from a hidden page.
  playback.setPageVisible(true)
  await pass(0)
  expect(lastOrder(playback)).toBe(autoplay ? 'night-540p-1: play' : 'night-540p-1: pause')
  expect(playback.snapshot.value.autoplay).toBe(autoplay)
  // Once the video has played, it goes on when the page is shown again.
  if (!autoplay) playback.togglePlayback()
  playAt(playback, 1)
  playback.setPageVisible(false)
  playback.setPageVisible(true)
  expect(lastOrder(playback)).toBe('night-540p-1: play')
})

it('goes on with one tap when a call has paused it', async () => {
  const playback = await watch(10)
  // Somebody other than the viewer pauses the video here, so one tap has to play it; read as a
  // pause, it would take two.
  playback.surface.value?.handlers.pause()
  playback.togglePlayback()
  expect(lastOrder(playback)).toBe('rain-540p-1: play')
  playAt(playback, 11)
  playback.togglePlayback()
  expect(lastOrder(playback)).toBe('rain-540p-1: pause')
})

it('plays again from the beginning after the end, or from where the viewer went', async () => {
  const playback = await watch(59)
  const end = () => playback.surface.value?.handlers.ended()
  end()
  playback.togglePlayback()
  expect(lastOrder(playback)).toBe('rain-540p-1: play from 0')
  playAt(playback, 60)
  end()
  // Seeking after the end replaces the replay from 0: the place is sought without playing, and the
  // next tap starts at 30.
  playback.seekStart()
  playback.seekEnd(30)
  expect(lastOrder(playback)).toBe('rain-540p-1: seek from 30')
  playback.togglePlayback()
  expect(lastOrder(playback)).toBe('rain-540p-1: play from 30')
})

it('waits under the finger and goes on where it lifts, and the danmaku wait with it', async () => {
  const playback = await watch(10)
  const heard = vi.fn()
  playback.subscribeClock(heard)
  playback.seekStart()
  expect(lastOrder(playback)).toBe('rain-540p-1: pause')
  expect(heard).toHaveBeenLastCalledWith({ positionMs: 10_000, advancing: false, seekGestureActive: true })
  playback.seekMove(20)
  expect(lastOrder(playback)).toBe('rain-540p-1: seek from 20')
  playback.seekEnd(30)
  expect(lastOrder(playback)).toBe('rain-540p-1: play from 30')
  playAt(playback, 30)
  expect(playback.getClockSnapshot()).toEqual({ positionMs: 30_000, advancing: true, seekGestureActive: false })
  playback.seekStart()
  // Hiding the page ends the gesture: no seekEnd follows, and the video still plays again when the
  // page returns.
  playback.setPageVisible(false)
  playback.setPageVisible(true)
  expect(lastOrder(playback)).toBe('rain-540p-1: play')
  playback.togglePlayback()
  // The pause is confirmed before the finger goes down, so lifting it only moves to 40 and starts
  // nothing.
  playback.surface.value?.handlers.pause()
  playback.seekStart()
  playback.seekEnd(40)
  expect(lastOrder(playback)).toBe('rain-540p-1: seek from 40')
})

it('says that it loads only after a second, and no longer than it does', async () => {
  const playback = openEpisodePlayer()
  const isSaid = () => playback.snapshot.value.showLoadingFeedback
  playback.markLoading()
  // 999 and 1 pin the limit to exactly one second of waiting.
  await pass(999)
  expect(isSaid()).toBe(false)
  await pass(1)
  expect(isSaid()).toBe(true)
  playback.bindDescriptor(sampleEpisode())
  await pass(0)
  playAt(playback, 1)
  expect(isSaid()).toBe(false)
})

it('leaves nothing behind', async () => {
  const playback = await watch(20)
  // A stall in progress makes the timer count of 0 below a harder test than an idle player would.
  playback.surface.value?.handlers.waiting()
  playback.dispose()
  expect(vi.getTimerCount()).toBe(0)
  const final = playback.snapshot.value
  playback.bindDescriptor(sampleEpisode())
  playback.markLoading()
  playback.togglePlayback()
  playback.setPageVisible(true)
  playback.clearSurface()
  expect(lastOrder(playback)).toBe('no video')
  // Compared by identity: after dispose not one of these calls may publish a new snapshot.
  expect(playback.snapshot.value).toBe(final)
  expect(final).toMatchObject({ descriptorState: { status: 'unrequested' }, player: { state: 'disposed' } })
})
