/*
 * Drives the whole controller through a simulated feed and checks what the viewer would see: the
 * video shown, its second, and whether it moves. Fake time makes the seconds exact, so `rain-1 at
 * 7, playing` can be worked out from the steps before it. The number after the name tells one
 * address of an entry from another, which is how a refresh becomes visible. The cases cover
 * swiping, failing and refreshed addresses, hiding and covering, seeking, loading notices and the
 * end of the controller.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { openHomeFeed, sampleAd, sampleEntry, samplePreview } from '../../../../../tests/support/home-feed'
import type { FeedItem } from '../../content/feed-item'
import type { HomePlaybackController } from './home-playback-controller'
import type { PreviewEndDecision } from './home-playback-types'

beforeEach(() => void vi.useFakeTimers({ now: Date.parse('2026-12-01T08:00:00Z') }))
afterEach(() => void vi.useRealTimers())

/**
 * The async variant also lets promises settle between timers. The refresh awaits its answer, so a
 * purely synchronous advance would stop short of it.
 */
const pass = (ms: number) => vi.advanceTimersByTimeAsync(ms)
const withdrawn = { publicContentCard: { ...sampleEntry('rain').publicContentCard, availability: 'deleted' } }
const lostPreview = { previewAvailability: 'available', previewPlayback: null } as const

it('plays the entry that was swiped to, and the last one when the list has become shorter', async () => {
  const { feed, video } = openHomeFeed([sampleEntry('rain'), sampleEntry('night')])
  feed.activate(0)
  await pass(3000)
  expect(video.shown()).toBe('rain-1 at 3, playing')
  // Index 7 lies beyond a list of two, so the last entry, index 1, is expected to play.
  feed.activate(7)
  await pass(2000)
  expect(video.shown()).toBe('night-1 at 2, playing')
  expect(feed.getSnapshot()).toMatchObject({ activeIndex: 1, activeFeedItemId: 'feed-night', activeQuality: '540p' })
})

it.each<[string, FeedItem, string | null, boolean]>([
  ['an ad', sampleAd, null, false],
  ['a withdrawn work', sampleEntry('rain', withdrawn), '作品已下架', false],
  ['a withdrawn work without an address', sampleEntry('rain', { ...withdrawn, ...lostPreview }), '作品已下架', false],
  ['a work without a preview', sampleEntry('rain', { previewPlayback: null }), '播放资源不可用', false],
  ['a preview without an address', sampleEntry('rain', lostPreview), '暂不可播放', true],
])('plays nothing for %s and says why', async (_name, item, message, canRetry) => {
  // Another entry plays first, so that `nothing` proves the old video was taken away and not
  // merely that none was started. Of these cases only the preview lacking its address can be
  // retried.
  const { feed, video } = openHomeFeed([sampleEntry('night'), item])
  feed.activate(0)
  await pass(1000)
  feed.activate(1)
  await pass(5000)
  expect(video.shown()).toBe('nothing')
  expect(feed.getSnapshot()).toMatchObject({ message, canRetry, showLoading: false })
})

it('says after a while that a request may hang, and waits anew when the viewer tries again', async () => {
  // This request never settles, so only the loading delay can change what is shown.
  const answers = { refreshDescriptor: () => new Promise<never>(() => undefined) }
  const { feed, video } = openHomeFeed([sampleEntry('rain')], answers)
  const tells = () => [feed.getSnapshot().showLoading, feed.getSnapshot().isLoadingLong]
  feed.activate(0)
  await pass(2000)
  video.fail('http_403')
  // Counted from the refused address: after 9 seconds the wait isn't called long yet, after 11 it
  // is.
  await pass(9000)
  expect(tells()).toEqual([true, false])
  await pass(2000)
  expect(tells()).toEqual([true, true])
  feed.retry()
  // Both notices go at once. Ten seconds after the retry they are back, which shows that the count
  // began anew and didn't go on from 11.
  expect(tells()).toEqual([false, false])
  await pass(10_000)
  expect(tells()).toEqual([true, true])
})

it('goes on playing when the list brings a new title, and starts anew with a new version of the video', async () => {
  const { feed, video } = openHomeFeed([sampleEntry('rain')])
  feed.activate(0)
  await pass(5000)
  // Only the title differs, so the place must survive: 5 seconds before the change and 1 after it
  // make 6. The refused address is then replaced by `rain-2`, which goes on from there.
  const renamed = { ...sampleEntry('rain').publicContentCard, title: '雨夜' }
  feed.setItems([sampleEntry('rain', { publicContentCard: renamed }), sampleEntry('night')])
  await pass(1000)
  expect(video.shown()).toBe('rain-1 at 6, playing')
  video.fail('http_403')
  await pass(1000)
  expect(video.shown()).toBe('rain-2 at 6, playing')
  feed.hide(true)
  // A new generation is another video. Although `hide(true)` kept the place, it no longer applies,
  // and one second after the return the video stands at 1, not at 7.
  feed.setItems([sampleEntry('rain', { previewPlayback: { ...samplePreview('rain', 8), generation: 2 } })])
  feed.show()
  await pass(1000)
  expect(video.shown()).toBe('rain-8 at 1, playing')
})

it.each<[string, PreviewEndDecision | undefined, string, boolean]>([
  ['again', undefined, 'rain-1 at 2, playing', true],
  ['no more when the viewer is asked something', 'stay', 'rain-1 at 60, still', false],
  ['no more when another page opens', 'navigate', 'rain-1 at 60, still', true],
])('plays a preview that has ended %s', async (_name, decision, shown, playbackRequested) => {
  const { feed, video } = openHomeFeed([sampleEntry('rain')], { onPreviewEnded: () => decision })
  feed.activate(0)
  // Two seconds more than the preview's 60: played again it stands at 2, otherwise it rests at 60.
  // Only `stay` also withdraws the wish to play.
  await pass(62_000)
  expect(video.shown()).toBe(shown)
  expect(feed.getSnapshot().playbackRequested).toBe(playbackRequested)
})

it.each<[string, (feed: HomePlaybackController) => void, string]>([
  ['from the beginning', (feed) => feed.hide(), 'rain-1 at 2, playing'],
  ['where it was when the place is kept', (feed) => feed.hide(true), 'rain-1 at 7, playing'],
  [
    'where it was, and still paused',
    (feed) => {
      feed.togglePlayback()
      feed.hide(true)
    },
    'rain-1 at 5, still',
  ],
])('comes back %s', async (_name, leave, shown) => {
  const { feed, video } = openHomeFeed([sampleEntry('rain')])
  feed.activate(0)
  await pass(5000)
  leave(feed)
  await pass(1000)
  expect(video.shown()).toBe('nothing')
  // A hidden feed accepts no tap, so the wish to play stays as it was on leaving.
  expect(feed.togglePlayback()).toBe(false)
  feed.show()
  await pass(2000)
  expect(video.shown()).toBe(shown)
})

it('stands still behind a list that hides it, also when it only starts there, and goes on where it was', async () => {
  const { feed, video } = openHomeFeed([sampleEntry('rain'), sampleEntry('night')])
  feed.activate(0)
  await pass(5000)
  feed.setCovered(true)
  await pass(3000)
  expect(video.shown()).toBe('rain-1 at 5, still')
  feed.setCovered(false)
  await pass(2000)
  expect(video.shown()).toBe('rain-1 at 7, playing')
  feed.setCovered(true)
  // Swiping while covered must bind the new video without letting it run.
  feed.activate(1)
  await pass(3000)
  expect(video.shown()).toMatch(/^night-1 at [01], still$/)
  feed.setCovered(false)
  // Here the viewer pauses it. Covering and uncovering afterwards must not be taken for a wish to
  // play.
  feed.togglePlayback()
  feed.setCovered(true)
  feed.setCovered(false)
  await pass(3000)
  expect(video.shown()).toMatch(/^night-1 at [01], still$/)
})

it('goes on with one tap when a call has paused it', async () => {
  const { feed, video } = openHomeFeed([sampleEntry('rain')])
  feed.activate(0)
  await pass(5000)
  // Pauses behind the controller's back, so `playbackRequested` stays true. Simply reversing the
  // wish would then need two taps to go on.
  video.adapter.pause()
  await pass(1000)
  feed.togglePlayback()
  await pass(2000)
  expect(video.shown()).toBe('rain-1 at 7, playing')
})

it('follows the finger on the progress bar and plays on from where it lets go', async () => {
  const { feed, video } = openHomeFeed([sampleEntry('rain')])
  feed.activate(0)
  // Right after the activation there is nothing to seek in yet. Further down, a move without a
  // begun gesture is refused as well.
  expect(feed.beginSeekGesture()).toBe(false)
  await pass(5000)
  expect(feed.seekActiveTo(9)).toBe(false)
  expect(feed.beginSeekGesture()).toBe(true)
  feed.seekActiveTo(30)
  // Two seconds pass under the finger without moving the video on; after letting go at 40, one
  // second leads to 41.
  await pass(2000)
  expect(video.shown()).toBe('rain-1 at 30, still')
  feed.endSeekGesture(40)
  await pass(1000)
  expect(video.shown()).toBe('rain-1 at 41, playing')
  // A video paused before the gesture stays paused after it, only at the new place.
  feed.togglePlayback()
  feed.beginSeekGesture()
  feed.endSeekGesture(10)
  await pass(1000)
  expect(video.shown()).toBe('rain-1 at 10, still')
})

it('says that it loads only after a second, and no longer than it does', async () => {
  const ended = sampleEntry('rain', { previewPlayback: samplePreview('rain', 1, -1) })
  const { feed, server } = openHomeFeed([ended])
  // The address has ended, so a new one is fetched first, which takes 1500 ms. The notice must be
  // absent at 999 ms, present at 1000 and gone again at 2500.
  server.delayMs = 1500
  feed.activate(0)
  await pass(999)
  expect(feed.getSnapshot().showLoading).toBe(false)
  await pass(1)
  expect(feed.getSnapshot().showLoading).toBe(true)
  await pass(1500)
  expect(feed.getSnapshot().showLoading).toBe(false)
})

it('is silent for good once it has ended', async () => {
  const { feed, video } = openHomeFeed([sampleEntry('rain'), sampleEntry('night')])
  feed.activate(0)
  await pass(2000)
  const heard = vi.fn()
  feed.subscribe(heard)
  feed.dispose()
  // Drops what `dispose` itself told, so that the check below concerns only the calls after it.
  heard.mockClear()
  feed.activate(1)
  feed.retry()
  feed.show()
  await pass(60_000)
  expect(video.shown()).toBe('nothing')
  expect(heard).not.toHaveBeenCalled()
  expect(vi.getTimerCount()).toBe(0)
  // A listener who comes too late still learns the final state, exactly once.
  feed.subscribe(heard)
  expect(heard).toHaveBeenCalledExactlyOnceWith(feed.getSnapshot())
})
