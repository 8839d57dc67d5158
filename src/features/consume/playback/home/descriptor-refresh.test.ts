/*
 * Plays through what the home feed does when a video address has expired, is refused or can't be
 * replaced, and when the network goes away meanwhile. The tests drive a whole feed against a
 * simulated video and server, on a fake clock that moves through `pass`. A shown text such as
 * `rain-2 at 20, playing` gives the entry with the number of its address, the second, and whether
 * it moves. The number rises with each request, also one that brought nothing, so it tells how
 * often the server was asked.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { openHomeFeed, sampleEntry, samplePreview } from '../../../../../tests/support/home-feed'
import type { PlaybackDescriptor } from '../../content/playback-descriptor'
import { HomePreviewDescriptorError, type RefreshOptions } from './home-playback-types'

beforeEach(() => void vi.useFakeTimers({ now: Date.parse('2026-12-01T08:00:00Z') }))
afterEach(() => void vi.useRealTimers())

/**
 * The async variant also lets promises settle between timers, which the refreshes need to get on.
 */
const pass = (ms: number) => vi.advanceTimersByTimeAsync(ms)
const endedEntry = (name: string) => sampleEntry(name, { previewPlayback: samplePreview(name, 1, -1) })
const withoutNetwork = (): never => {
  throw new HomePreviewDescriptorError()
}

/**
 * Twenty seconds of play give a position that a restart from 0 couldn't be mistaken for.
 */
async function watchRain() {
  const opened = openHomeFeed([sampleEntry('rain'), sampleEntry('night')])
  opened.feed.activate(0)
  await pass(20_000)
  return opened
}

it('never tries an address that has ended', async () => {
  const { feed, video, server } = openHomeFeed([endedEntry('rain')])
  feed.activate(0)
  expect(video.shown()).toBe('nothing')
  // The 1100 ms cover the refresh as well as the first second of play.
  await pass(1100)
  expect(video.shown()).toBe('rain-2 at 1, playing')
  expect(server.asked).toEqual(['rain'])
})

it.each(['http_403', 'auth_expired'])(
  'goes on at the same second when an address is refused (%s), and leaves it to the viewer when the next one is too',
  async (code) => {
    const { feed, video, server } = await watchRain()
    video.fail(code)
    await pass(1000)
    expect(video.shown()).toBe('rain-2 at 20, playing')
    // The second start is at 20 already, so the viewer doesn't see the beginning flash by.
    expect(video.starts).toEqual([0, 20])
    video.fail(code)
    expect(video.shown()).toBe('nothing')
    expect(feed.getSnapshot()).toMatchObject({
      message: '播放地址已失效，请重试',
      canRetry: true,
      descriptorState: { reasonCode: 'automatic_refresh_exhausted' },
    })
    // A whole minute shows that no timer asks again behind the offered retry.
    await pass(60_000)
    expect(server.asked).toHaveLength(1)
    feed.retry()
    await pass(1000)
    expect(video.shown()).toBe('rain-3 at 0, playing')
    expect(feed.getSnapshot()).toMatchObject({ message: null, canRetry: false })
    video.fail(code)
    await pass(1000)
    // A refresh that the viewer asked for doesn't earn another automatic one: the refused third
    // address leads straight back to the retry.
    expect(server.asked).toHaveLength(2)
    expect(feed.getSnapshot().canRetry).toBe(true)
  },
)

it('asks for another address when its viewer comes back after two were refused', async () => {
  // Refuses the addresses numbered 1 and 2, so the automatic refresh is used up before the third
  // one could play.
  const refuseTwo = (sourceUrl: string) => (/-[12]\.mp4$/.test(sourceUrl) ? 'http_403' : 'more')
  const { feed, video } = openHomeFeed([sampleEntry('rain')], {}, refuseTwo)
  feed.activate(0)
  await pass(2000)
  expect(feed.getSnapshot().message).toBe('播放地址已失效，请重试')
  feed.hide(true)
  feed.show()
  await pass(2000)
  expect(video.shown()).toBe('rain-3 at 1, playing')
})

// Each row is an answer that came but can't be used, in contrast to a request that found no
// network.
it.each<[string, (fresh: PlaybackDescriptor) => PlaybackDescriptor | null]>([
  ['nothing', () => null],
  ['another video', () => samplePreview('night')],
  ['an address that has ended too', () => samplePreview('rain', 2, -1)],
  [
    'an error',
    () => {
      throw new Error('500')
    },
  ],
])('offers a retry when the server has %s, and goes on at the same second', async (_name, answer) => {
  const { feed, video, server } = await watchRain()
  const usual = server.answer
  server.answer = answer
  video.fail('auth_expired')
  await pass(5000)
  expect(feed.getSnapshot()).toMatchObject({ message: '播放地址刷新失败，请重试', canRetry: true })
  // One request in five seconds: a useless answer isn't asked for again automatically.
  expect(server.asked).toHaveLength(1)
  server.answer = usual
  feed.retry()
  await pass(1000)
  // The failed request used up number 2, so the retry brings number 3.
  expect(video.shown()).toBe('rain-3 at 20, playing')
})

it('tries once more by itself when a refresh found no network', async () => {
  const { feed, video, server } = await watchRain()
  server.answer = withoutNetwork
  video.fail('http_403')
  // Looks in between the two tries, while the feed waits and shows no failure yet.
  await pass(440)
  expect(server.asked).toHaveLength(1)
  expect(feed.getSnapshot()).toMatchObject({ message: null, canRetry: false, canToggleWhileWaiting: true })
  await pass(5000)
  expect(server.asked).toHaveLength(2)
  expect(feed.getSnapshot()).toMatchObject({ message: '播放地址刷新失败，请重试', canRetry: true })

  // The failure turns into waiting as soon as the phone says what was wrong.
  feed.setNetwork('offline')
  expect(feed.getSnapshot()).toMatchObject({ message: null, canRetry: false })
  server.answer = (fresh) => fresh
  // A weak network is enough to go on. This third request brings address 4.
  feed.setNetwork('weak')
  await pass(1000)
  expect(video.shown()).toBe('rain-4 at 20, playing')
})

it.each([
  ['a moment', 50],
  ['a minute', 60_000],
])(
  'asks again when the network was lost for %s during a refresh, and goes on at the same second',
  async (_name, ms) => {
    const { feed, video, server } = await watchRain()
    // Spoils only the first answer; after it the spy gives the server's usual ones.
    vi.spyOn(server, 'answer').mockReturnValueOnce(null)
    video.fail('http_403')
    feed.setNetwork('offline')
    await pass(ms)
    expect(server.asked).toHaveLength(1)
    // After 50 ms no loading sign is shown yet, after a minute it is. The 1000 only separates the
    // two rows.
    expect(feed.getSnapshot()).toMatchObject({ message: null, canRetry: false, showLoading: ms > 1000 })
    feed.setNetwork('online')
    await pass(1000)
    expect(video.shown()).toBe('rain-3 at 20, playing')
    expect(server.asked).toHaveLength(2)
  },
)

// A broken video comes back with the address it had, while a refused one needs a new address.
it.each([
  ['video_error_2', 'rain-1'],
  ['http_403', 'rain-2'],
])('waits for the network when the video fails without it (%s), and comes back by itself', async (code, address) => {
  const { feed, video, server } = await watchRain()
  feed.setNetwork('offline')
  video.fail(code)
  await pass(10_000)
  expect(feed.getSnapshot()).toMatchObject({ message: null, canRetry: false, showLoading: true })
  // Even the refused address leads to no request while the phone is offline.
  expect(server.asked).toEqual([])
  feed.setNetwork('online')
  await pass(900)
  expect(video.shown()).toBe(`${address} at 20, playing`)
})

it('never starts a video by itself that the phone has paused, as when earphones are pulled out', async () => {
  const { feed, video } = await watchRain()
  // Pauses the video beneath the feed, not through `togglePlayback`, so the feed has to respect a
  // pause it didn't order.
  video.adapter.pause()
  await pass(1000)
  feed.setNetwork('offline')
  feed.setNetwork('online')
  await pass(5000)
  expect(video.shown()).toBe('rain-1 at 20, still')
})

it('comes back as it was left when the network was away', async () => {
  const { feed, video } = await watchRain()
  feed.setNetwork('offline')
  feed.hide()
  // The network returns while the feed is hidden, so `show` has to pick up the playing state and
  // the place.
  feed.setNetwork('online')
  feed.show()
  await pass(900)
  expect(video.shown()).toBe('rain-1 at 20, playing')

  feed.setNetwork('offline')
  feed.activate(1)
  await pass(1000)
  expect(feed.getSnapshot()).toMatchObject({ message: null, canRetry: false })
  // Toggling while the entry waits for the network turns the wish to play into a pause, and the
  // video loads without starting.
  expect(feed.togglePlayback()).toBe(true)
  feed.setNetwork('online')
  await pass(1000)
  expect(video.shown()).toBe('night-1 at 0, still')
})

it('loads a broken video once more, then leaves it to the viewer, and never asks twice for a refused address', async () => {
  const { feed, video, server } = await watchRain()
  video.fail('video_error_2')
  await pass(340)
  // The reload has put the same address back at second 20, but play hasn't resumed yet.
  expect(video.shown()).toBe('rain-1 at 20, still')
  await pass(1000)
  expect(video.shown()).toBe('rain-1 at 20, playing')
  video.fail('video_error_2')
  await pass(5000)
  expect(feed.getSnapshot()).toMatchObject({ message: '播放失败，请重试', canRetry: true, showLoading: false })
  feed.retry()
  // The second tap must not load the video again: generation 3 below stands for the first load,
  // the automatic reload and one retry.
  feed.retry()
  await pass(1000)
  expect(video.shown()).toBe('rain-2 at 21, playing')
  expect(feed.getSnapshot().player.generation).toBe(3)
  video.fail('http_403')
  // The retry has already fetched a new address, so refusing that one brings no second request.
  expect(server.asked).toHaveLength(1)
  expect(feed.getSnapshot().message).toBe('播放地址已失效，请重试')
})

it.each([
  ['http_403', 'rain-2'],
  ['video_error_2', 'rain-1'],
])('takes a seek from a finger under which the video failed (%s)', async (code, address) => {
  const { feed, video } = await watchRain()
  feed.beginSeekGesture()
  video.fail(code)
  await pass(50)
  feed.endSeekGesture(42)
  // The finger lets go while no video plays, so the chosen second is kept as progress for the next
  // bind.
  expect(feed.getSnapshot().resumeProgress).toEqual({ positionSeconds: 42, durationSeconds: 60 })
  await pass(900)
  expect(video.shown()).toBe(`${address} at 42, playing`)
})

it('goes on at the second that was chosen last', async () => {
  const { feed, video } = openHomeFeed([sampleEntry('rain')])
  feed.activate(0)
  // Pausing here is why each position below is expected to stand still: new addresses must not
  // start the video.
  feed.togglePlayback()
  feed.hide(true)
  feed.show()
  await pass(500)
  feed.beginSeekGesture()
  feed.endSeekGesture(50)
  video.fail('http_403')
  await pass(1000)
  expect(video.shown()).toBe('rain-2 at 50, still')
  feed.beginSeekGesture()
  video.fail('html5_media_4')
  // This seek ends after the failure and before the retry, and 30 must replace the earlier 50.
  feed.endSeekGesture(30)
  feed.retry()
  await pass(1000)
  expect(video.shown()).toBe('rain-3 at 30, still')
  feed.beginSeekGesture()
  // A retry in the middle of a gesture must not lose the second at which the finger lets go
  // afterwards.
  feed.retry()
  await pass(1000)
  feed.endSeekGesture(42)
  feed.retry()
  await pass(1000)
  expect(video.shown()).toBe('rain-5 at 42, still')
  feed.beginSeekGesture()
  feed.retry()
  await pass(1000)
  feed.seekActiveTo(44)
  // Ending the gesture without a second leaves the 44 from `seekActiveTo` in force.
  feed.endSeekGesture()
  expect(video.shown()).toBe('rain-6 at 44, still')
})

it('says that it loads, and no more that it has failed, when a retry waits for the network', async () => {
  const { feed, video } = await watchRain()
  video.fail('html5_media_4')
  feed.setNetwork('offline')
  // Losing the network later doesn't take back a playback failure; only the retry turns it into
  // waiting.
  expect(feed.getSnapshot()).toMatchObject({ message: '播放失败，请重试', canRetry: true })
  feed.retry()
  await pass(2000)
  expect(feed.getSnapshot()).toMatchObject({ message: null, canRetry: false, showLoading: true })
  feed.setNetwork('online')
  await pass(1000)
  expect(video.shown()).toBe('rain-2 at 20, playing')
})

it('keeps waiting for a new address when the list brings a new title meanwhile', async () => {
  const { feed, video } = await watchRain()
  video.fail('http_403')
  // Same entry with changed card data, so the list update must not cut off the refresh under way.
  const renamed = { ...sampleEntry('rain').publicContentCard, title: '雨夜' }
  feed.setItems([sampleEntry('rain', { publicContentCard: renamed })])
  await pass(1000)
  expect(video.shown()).toBe('rain-2 at 20, playing')
})

it('comes back with the new address and its place after it was hidden during a refresh', async () => {
  const { feed, video } = await watchRain()
  video.fail('http_403')
  feed.hide()
  await pass(5000)
  expect(video.shown()).toBe('nothing')
  feed.show()
  await pass(1000)
  // Number 3 shows that coming back asked once more, after the request made before hiding.
  expect(video.shown()).toBe('rain-3 at 20, playing')
})

it('shares what is already asked for the next entry, and asks itself when that brings nothing', async () => {
  const { feed, video, server } = openHomeFeed([sampleEntry('rain'), endedEntry('night'), endedEntry('harbour')])
  feed.activate(0)
  feed.activate(1)
  await pass(1100)
  expect(video.shown()).toBe('night-2 at 1, playing')
  // `night` appears once: its address was already asked for while `rain` was active, and
  // activating it shares that request.
  expect(server.asked).toEqual(['night', 'harbour'])

  feed.activate(0)
  await pass(1000)
  // Empties the array in place, so the requests that follow are still recorded in the same one.
  server.asked.length = 0
  let isFirst = true
  server.answer = (fresh) => {
    const answer = isFirst ? null : fresh
    isFirst = false
    return answer
  }
  feed.setItems([sampleEntry('rain'), endedEntry('dawn')])
  feed.activate(1)
  await pass(1200)
  // The shared request brought nothing, so the active entry asks a second time and gets address 3.
  expect(server.asked).toEqual(['dawn', 'dawn'])
  expect(video.shown()).toBe('dawn-3 at 1, playing')
})

it('stays where the viewer went back to before the next address came', async () => {
  const { feed, video } = openHomeFeed([sampleEntry('rain'), endedEntry('night')])
  // Leaves `night` before its address can arrive, so that answer must not take the stage.
  for (const index of [0, 1, 0]) feed.activate(index)
  await pass(1000)
  expect(video.shown()).toBe('rain-1 at 1, playing')
})

it('leaves the present video alone when the answer for an earlier one comes late', async () => {
  const asked: RefreshOptions[] = []
  const { feed, video } = openHomeFeed([endedEntry('rain'), sampleEntry('night')], {
    async refreshDescriptor(_item, _previous, options) {
      if (options) asked.push(options)
      await new Promise((resolve) => setTimeout(resolve, 3000))
      return samplePreview('rain', 2)
    },
  })
  feed.activate(0)
  expect(asked[0]).toMatchObject({ rejectedAddress: false })
  expect(asked[0]?.canRequest()).toBe(true)
  feed.activate(1)
  // The swipe withdraws the permission to request for the entry that was left.
  expect(asked[0]?.canRequest()).toBe(false)
  await pass(4000)
  expect(video.shown()).toBe('night-1 at 4, playing')
  feed.activate(0)
  await pass(1000)
  // A new request would take 3000 ms, so playing within one second shows that the late answer was
  // kept.
  expect(video.shown()).toBe('rain-2 at 1, playing')
})

it('plays on when the answer comes late for somebody who has swiped away and back', async () => {
  const { feed, video, server } = await watchRain()
  server.delayMs = 5000
  feed.retry()
  feed.activate(1)
  feed.activate(0)
  await pass(7000)
  // The retry's answer came after 5000 ms, but the old address started afresh on return and keeps
  // playing.
  expect(video.shown()).toBe('rain-1 at 7, playing')
  // Now the late answer is a failure, which must not put a message over a video that plays.
  server.answer = () => null
  feed.retry()
  feed.activate(1)
  feed.activate(0)
  await pass(7000)
  expect(feed.getSnapshot().message).toBeNull()
})

it('never throws a viewer back who tries again while the first retry still waits', async () => {
  const { feed, video, server } = await watchRain()
  server.delayMs = 5000
  feed.retry()
  feed.activate(1)
  feed.activate(0)
  await pass(2000)
  feed.retry()
  const seen: number[] = []
  for (let look = 0; look < 20; look += 1) {
    await pass(250)
    if (video.isPlaying()) seen.push(video.seconds())
  }
  // The second retry comes at second 2. The first request answers 5000 ms after it was made, which
  // leaves 2000 ms of play: 2 + 2 = 4.
  expect(video.shown()).toBe('rain-2 at 4, playing')
  // Positions may only grow. The copy matters, since `sort` would otherwise reorder `seen` itself
  // and the check would prove nothing.
  expect(seen).toEqual([...seen].sort((one, other) => one - other))
  // Both retries were served by a single request.
  expect(server.asked).toEqual(['rain'])
})
