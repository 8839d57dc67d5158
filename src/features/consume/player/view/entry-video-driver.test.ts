/*
 * Runs the driver between a posed native player and an episode player that stands for the page.
 * openEntry joins them: playback commands go to the driver, and a fall with a known place binds
 * the surface anew there. Tests tell native events, let enough fake time pass for a poll to fetch
 * them, and then look at the native orders, the list of falls and the position in the snapshot.
 */
import { watch } from 'vue'
import { afterEach, beforeEach, expect, it, onTestFinished, vi } from 'vitest'
import { poseEntryPlayer } from '../../../../../tests/support/entry-player'
import { lastOrder, openEpisodePlayer, sampleEpisode } from '../../../../../tests/support/episode-playback'
import { shellModule } from '@/platform/shell'
import { createEntryVideoDriver } from './entry-video-driver'

// The driver compares the expiry of the addresses with the clock, so the date is fixed along with
// the timers.
beforeEach(() => void vi.useFakeTimers({ now: Date.parse('2026-12-01T08:00:00Z') }))
afterEach(() => void vi.useRealTimers())

const pass = (ms: number) => vi.advanceTimersByTimeAsync(ms)
const PAINT = { timeOriginMs: 0, receivedAtMs: 0, receivedAtUnixMs: 0, nowMs: 1, unixMs: 1 }

/** An episode in the phone's own player, and the page's player that takes over when that one gives up. */
async function openEntry() {
  const native = poseEntryPlayer()
  const playback = openEpisodePlayer({ refreshDescriptor: async () => sampleEpisode({ version: 2 }) })
  playback.bindDescriptor(sampleEpisode())
  const surface = playback.surface.value
  if (!surface) throw new Error('nothing was bound')
  // An undefined entry is a fall without a known place; an empty list means that there was no
  // fall.
  const falls: (number | undefined)[] = []
  const driver = createEntryVideoDriver({
    token: 'entry-1',
    surface,
    module: shellModule('lumoEpisodeEntryVideo'),
    frameSignal: 'android-entry-handoff',
    onVideoSize: () => {},
    onFallback(positionSeconds) {
      falls.push(positionSeconds)
      if (positionSeconds !== undefined) playback.rebindSurface(surface.surfaceId, positionSeconds)
    },
  })
  driver.start('', true)
  // Sync, so that a command issued inside a handler reaches the driver during the same native
  // event.
  onTestFinished(watch(playback.command, driver.command, { flush: 'sync' }))
  onTestFinished(driver.dispose)
  return {
    native,
    playback,
    driver,
    falls,
    /** The player shows the episode from its beginning up to here. */
    async watch(seconds: number) {
      // Before the first frame the driver polls every 32 ms, so 100 ms are enough; afterwards it
      // polls every 250 ms, hence the 300.
      native.tell('ready')
      native.tell('first-frame')
      driver.reportPaint(PAINT)
      await pass(100)
      native.tell('play')
      native.tell('timeupdate', seconds)
      await pass(300)
    },
    position: () => playback.snapshot.value.player.positionSeconds,
  }
}

it('gives the page 1.6 s to show a picture, or goes on without the native player', async () => {
  const { native, falls } = await openEntry()
  native.tell('ready')
  await pass(1590)
  expect(falls).toEqual([])
  // That makes 1610 ms, just past the limit of 1600. No frame was shown, so the fall carries no
  // place.
  await pass(20)
  expect([falls, native.dropped]).toEqual([[undefined], ['entry-1']])
  await pass(10_000)
  expect(falls).toHaveLength(1)
})

it('goes on in the page where the native player stands still', async () => {
  const entry = await openEntry()
  await entry.watch(12)
  // The place last changed at a poll within the 300 ms before this, so the limit of 5 s runs out
  // between 4 and 5 s from here.
  await pass(4000)
  expect(entry.falls).toEqual([])
  await pass(1000)
  expect(entry.falls).toEqual([12])
  entry.playback.surface.value?.handlers.ready()
  expect(lastOrder(entry.playback)).toBe('rain-540p-1: play from 12')
})

it('keeps what it is told until the native player is ready, and passes it on once', async () => {
  const { native, driver } = await openEntry()
  driver.setFast(true)
  await pass(500)
  expect(native.orders).toEqual([])
  native.tell('ready')
  await pass(100)
  native.tell('ready')
  await pass(100)
  // A second 'ready' sets the speed again but repeats no command, so 'fast' is left out of the
  // exact list.
  expect(native.orders.filter((order) => order !== 'fast')).toEqual(['play'])
  expect(native.orders).toContain('fast')
})

it('believes nothing about the place before a jump until the jump is done', async () => {
  const entry = await openEntry()
  await entry.watch(3)
  entry.playback.seekStart()
  entry.playback.seekEnd(40)
  expect(entry.native.orders.at(-1)).toBe('play from 40')
  const sequence = entry.playback.command.value?.sequence ?? 0
  entry.native.tell('timeupdate', 4)
  // This confirms an older jump, so the one to 40 is still open and the 5 that follows is ignored
  // like the 4 before.
  entry.native.tell('seeked', 4, sequence - 1)
  entry.native.tell('timeupdate', 5)
  await pass(300)
  expect(entry.position()).toBe(40)
  entry.native.tell('seeked', 40, sequence)
  entry.native.tell('timeupdate', 41)
  await pass(300)
  expect([entry.position(), entry.falls]).toEqual([41, []])
})

it('gets fresh addresses for a native player whose own were refused', async () => {
  const entry = await openEntry()
  await entry.watch(12)
  // The place travels with the error handler, which leads to the second version of the addresses,
  // so the fall itself carries none.
  entry.native.tell('error', 12, 'http_403')
  await pass(300)
  expect([entry.falls, entry.native.dropped]).toEqual([[undefined], ['entry-1']])
  entry.playback.surface.value?.handlers.ready()
  expect(lastOrder(entry.playback)).toBe('rain-540p-2: play from 12')
})

// The fall is at 7 in all five cases: 'rate-error' tells 7000 ms itself, and the others leave the
// driver with the last place it knew.
it.each<[string, () => string | undefined]>([
  ['is gone', () => undefined],
  ['tells what nobody can read', () => '<html>'],
  [
    'throws',
    () => {
      throw new Error('no such player')
    },
  ],
  ["can't play", () => '[["unavailable", -1, 0, 0]]'],
  ["can't change its speed", () => '[["rate-error", 7000, 0, 0]]'],
])('goes on in the page at once when the native player %s', async (_name, answer) => {
  const entry = await openEntry()
  await entry.watch(7)
  entry.native.answer = answer
  await pass(300)
  expect([entry.falls, entry.native.dropped]).toEqual([[7], ['entry-1']])
})
