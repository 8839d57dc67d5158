/*
 * Plays an episode on fake timers and checks when fresh addresses are asked for, what becomes of
 * the answer, and when a video may go on by itself. watch sets up a server whose answer and delay
 * a test can change, binds the first descriptor and plays at 20 s. Time then moves through pass,
 * which fires timers and lets promises settle, or through sleep, which moves only the clock. The
 * tests count the questions and read the last order given to the player.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { emitAppVisibility } from '@/platform/app-visibility'
import { lastOrder, openEpisodePlayer, playAt, sampleEpisode } from '../../../../../tests/support/episode-playback'
import type { PlaybackDescriptor } from '../../content/playback-descriptor'
import type { EpisodePlayback } from './episode-playback'

const MINUTE_MS = 60_000

beforeEach(() => void vi.useFakeTimers({ now: Date.parse('2026-12-01T08:00:00Z') }))
afterEach(() => void vi.useRealTimers())

const pass = (ms: number) => vi.advanceTimersByTimeAsync(ms)
/**
 * Waits on a faked timer, so a delayed answer comes only when pass moves the time.
 */
const pause = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms))

/** An episode that plays at 20 s, and a server that has fresh addresses for it. */
async function watch(lifetimeMs = 10 * MINUTE_MS) {
  const server = {
    asked: 0,
    delayMs: 0,
    /** What comes in place of the fresh descriptor. */
    answer: (fresh: PlaybackDescriptor): PlaybackDescriptor | null => fresh,
  }
  const playback = openEpisodePlayer({
    async refreshDescriptor({ mediaId }) {
      server.asked += 1
      // The first answer has version 2, the second version 3, so an order shows which answer its
      // address came from. The version is fixed when the question is asked, not when the answer
      // arrives.
      const fresh = sampleEpisode({ name: mediaId, version: server.asked + 1 })
      if (server.delayMs) await pause(server.delayMs)
      return server.answer(fresh)
    },
  })
  playback.bindDescriptor(sampleEpisode({ lifetimeMs }))
  await pass(0)
  playAt(playback, 20)
  const fail = (errCode: string) => playback.surface.value?.handlers.error({ detail: { errCode } })
  return { server, playback, fail }
}

// Row one asks 60 s before the end. In row three 10 s are left after the first try; the usual 15 s
// would be too late, so the next try comes 1 s before the end, after 9 s. In row four the
// addresses have already ended, and the shortest delay of 1 s applies.
it.each([
  [600_000, 540_000, 15_000],
  [30_000, 1000, 15_000],
  [11_000, 1000, 9000],
  [500, 1000, 1000],
])('renews addresses that last %i ms after %i ms, and tries again after %i ms', async (lifetimeMs, ...delays) => {
  const { server } = await watch(lifetimeMs)
  server.answer = () => null
  for (const [count, delayMs] of delays.entries()) {
    await pass(delayMs - 1)
    expect(server.asked).toBe(count)
    await pass(1)
    expect(server.asked).toBe(count + 1)
  }
})

it.each<[string, (fresh: PlaybackDescriptor) => PlaybackDescriptor | null]>([
  ['fresh addresses', (fresh) => fresh],
  ['nothing', () => null],
  ['another version of the video', () => sampleEpisode({ generation: 2 })],
  ['addresses that have ended', () => sampleEpisode({ lifetimeMs: 0 })],
])('lets a video play on when the server has %s for it', async (_name, answer) => {
  const { server, playback } = await watch(30_000)
  server.answer = answer
  await pass(1000)
  // The order still names version 1: a playing video keeps its source, whether the answer is good
  // or not.
  expect([server.asked, lastOrder(playback)]).toEqual([1, 'rain-540p-1: play'])
  expect(playback.snapshot.value).toMatchObject({ descriptorState: { status: 'available' }, canRetry: false })
})

it('goes on at the same second with a fresh address when the old one is refused, once', async () => {
  const { server, playback, fail } = await watch()
  fail('http_403')
  await pass(0)
  playback.surface.value?.handlers.ready()
  expect(lastOrder(playback)).toBe('rain-540p-2: play from 20')
  // The fresh address is refused too. That must not lead to another question, only to the message
  // and the button.
  fail('http_403')
  // Nothing that happens later may take the button away.
  await pass(20 * MINUTE_MS)
  expect(server.asked).toBe(1)
  const descriptorState = { status: 'unavailable', reasonCode: 'http_403' }
  expect(playback.snapshot.value).toMatchObject({ descriptorState, message: '暂不可播放', canRetry: true })
})

it('offers another try when the server has no fresh address for a refused one', async () => {
  const { server, playback, fail } = await watch()
  server.answer = () => null
  fail('auth_expired')
  // A failed renewal that was needed sets no new timer, so the count stays at one.
  await pass(20 * MINUTE_MS)
  expect(server.asked).toBe(1)
  const descriptorState = { status: 'unavailable', reasonCode: 'playback_refresh_failed' }
  expect(playback.snapshot.value).toMatchObject({ descriptorState, canRetry: true })
})

it.each(['http_403', '3'])('takes the addresses that are on their way when the video fails with %s', async (code) => {
  const { server, playback, fail } = await watch(30_000)
  server.delayMs = 500
  // The timer asks at 1000 ms and the answer comes at 1500 ms, so the failure at 1200 ms falls in
  // between. No second question is asked for the same descriptor; the failed state is read when
  // the answer arrives, and the fresh source is bound.
  await pass(1200)
  fail(code)
  await pass(500)
  playback.surface.value?.handlers.ready()
  expect([server.asked, lastOrder(playback)]).toEqual([1, 'rain-540p-2: play from 20'])
})

it('plays on as soon as it may again, but never under the finger', async () => {
  const { server, playback } = await watch()
  server.answer = () => null
  playback.setPageVisible(false)
  playback.surface.value?.handlers.pause()
  await pass(11 * MINUTE_MS)
  playback.setPageVisible(true)
  expect(lastOrder(playback)).toBe('rain-540p-1: pause')
  server.answer = (fresh) => fresh
  // The addresses ended a minute ago, so the wait between tries is still 1 s (60 000 / 60).
  await pass(1000)
  expect(lastOrder(playback)).toBe('rain-540p-1: play')
  playAt(playback, 21)
  playback.seekStart()
  playback.surface.value?.handlers.pause()
  // Fresh addresses arrive during the seek gesture, and the order must stay at pause.
  await playback.refreshDescriptor()
  expect(lastOrder(playback)).toBe('rain-540p-1: pause')
})

it('asks ever less often for addresses that have ended, and at once when the network returns', async () => {
  const { server, playback } = await watch(MINUTE_MS)
  server.answer = () => null
  const countWithin = async (minutes: number): Promise<number> => {
    const before = server.asked
    await pass(minutes * MINUTE_MS)
    return server.asked - before
  }
  await pass(MINUTE_MS)
  expect(await countWithin(1)).toBeGreaterThan(50)
  // The wait is a sixtieth of the time since the end, at least 1 s and at most 60 s. In the first
  // minute that means a try each second; after this step the end is 58 minutes ago, which gives 58
  // s.
  await pass(57 * MINUTE_MS)
  expect(await countWithin(60)).toBeLessThan(65)
  playback.setNetwork('offline')
  server.answer = (fresh) => fresh
  const { asked } = server
  playback.setNetwork('online')
  await pass(0)
  expect([server.asked - asked, playback.snapshot.value.descriptorState.status]).toEqual([1, 'available'])
})

/** A phone that sleeps stops all timers, and its clock goes on. */
function sleep(playback: EpisodePlayback, minutes: number): void {
  emitAppVisibility('hidden')
  playback.surface.value?.handlers.pause()
  // Fires no timer that falls due meanwhile, so it takes the visible event to notice that time has
  // passed.
  vi.setSystemTime(Date.now() + minutes * MINUTE_MS)
  emitAppVisibility('visible')
}

it('plays on at once when its viewer comes back after the addresses have ended, unless they had paused it', async () => {
  const { server, playback } = await watch()
  sleep(playback, 11)
  await pass(0)
  expect([server.asked, lastOrder(playback)]).toEqual([1, 'rain-540p-1: play'])
  playAt(playback, 21)
  // This pause is the viewer's own, so the second return brings fresh addresses but no play order.
  playback.togglePlayback()
  sleep(playback, 11)
  await pass(0)
  expect([server.asked, lastOrder(playback)]).toEqual([2, 'rain-540p-1: pause'])
})

it('goes on within seconds after a long break, though the first answer is lost: the network may just be coming back', async () => {
  const { server, playback } = await watch()
  server.answer = () => null
  sleep(playback, 90)
  await pass(0)
  server.answer = (fresh) => fresh
  // The addresses ended 80 minutes ago, which alone would mean a wait of 60 s. The time since the
  // viewer came back is shorter and counts instead, so the next try comes after 1 s.
  await pass(1000)
  expect([server.asked, lastOrder(playback)]).toEqual([2, 'rain-540p-1: play'])
})

it('has a fresh address for the tap that a phone saving power has waited for while the old one ended', async () => {
  const { server, playback, fail } = await watch()
  fail('html5_play_rejected')
  sleep(playback, 11)
  await pass(0)
  playback.surface.value?.handlers.ready()
  // A video that waits for a tap gets the new source at once; one that was merely held back would
  // play on with version 1.
  expect([server.asked, lastOrder(playback)]).toEqual([1, 'rain-540p-2: play from 20'])
})

it('gets fresh addresses in time when the phone has slept for a part of their life', async () => {
  const { server, playback } = await watch()
  sleep(playback, 5)
  // On waking, 5 of the 10 minutes are left, so the timer is set anew to 4 minutes. The old one
  // would have fired 9 minutes after waking, 4 minutes past the end.
  await pass(4 * MINUTE_MS - 1)
  expect(server.asked).toBe(0)
  await pass(1)
  expect(server.asked).toBe(1)
})

it('leaves a failed video to its viewer, also when they come back later', async () => {
  const { server, playback, fail } = await watch()
  fail('3')
  sleep(playback, 11)
  await pass(20 * MINUTE_MS)
  expect([server.asked, playback.snapshot.value.canRetry]).toEqual([0, true])
})

it('never starts a video by itself that the phone has paused, as when earphones are pulled out', async () => {
  const { server, playback } = await watch()
  const pauseByPhone = () => playback.surface.value?.handlers.pause()
  const orderBefore = playback.command.value
  pauseByPhone()
  // The timer asks after 9 minutes, and the answer is taken over without a new order.
  await pass(10 * MINUTE_MS)
  expect([server.asked, playback.command.value]).toEqual([1, orderBefore])

  // The app has held it back, and its viewer has gone on by themselves before the addresses came.
  server.delayMs = 500
  sleep(playback, 11)
  // The viewer acts before the answer comes at 500 ms. That ends the holding back, so the later
  // pause by the phone must stand.
  playback.togglePlayback()
  playAt(playback, 21)
  pauseByPhone()
  const orderOfViewer = playback.command.value
  await pass(500)
  expect([server.asked, playback.command.value]).toEqual([2, orderOfViewer])
})

it('drops addresses that come when the next episode plays, which gets its own', async () => {
  const { server, playback, fail } = await watch()
  server.delayMs = 500
  fail('http_403')
  await pass(100)
  playback.bindDescriptor(sampleEpisode({ name: 'night' }))
  await pass(0)
  fail('http_403')
  // At 500 ms the answer for the first episode arrives and is dropped, as another descriptor is
  // bound by now. It must not end the renewal for night either, which was asked at 100 ms and is
  // answered at 600 ms.
  await pass(400)
  expect(playback.snapshot.value.descriptorState).toMatchObject({
    status: 'refreshing',
    previous: { mediaId: 'night' },
  })
  await pass(200)
  expect([server.asked, lastOrder(playback)]).toEqual([2, 'night-540p-3: play'])
})
