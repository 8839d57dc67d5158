/*
 * Drives the player by fake time and by the handlers of its surface, with mocks in place of what
 * the page would do. The cases cover when a lease is renewed or runs out, and what a renewal keeps
 * of the viewer's wish to play.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { createOwnerPreviewPlayer } from './owner-preview-player'

const wishes = { refresh: vi.fn(), fail: vi.fn() }
const leaseFor = (seconds: number, generation = 1) => ({
  assetId: 'd1',
  episodeId: 'e1',
  mediaId: 'm1',
  generation,
  sourceUrl: 'https://media.test/1.mp4',
  expiresAt: new Date(Date.now() + seconds * 1000).toISOString(),
})

let player: ReturnType<typeof createOwnerPreviewPlayer>
beforeEach(() => {
  // Set before the player and its leases exist, so that their timers and end times follow the same
  // fake clock.
  vi.useFakeTimers()
  vi.clearAllMocks()
  player = createOwnerPreviewPlayer(wishes)
})
afterEach(() => {
  player.dispose()
  vi.useRealTimers()
})

it('asks for the next lease half a minute early, and ends with the old one when none comes', () => {
  player.bind(leaseFor(300))
  vi.advanceTimersByTime(269_999)
  expect(wishes.refresh).not.toHaveBeenCalled()
  vi.advanceTimersByTime(1)
  expect([wishes.refresh.mock.calls.length, wishes.fail.mock.calls.length]).toEqual([1, 0])
  vi.advanceTimersByTime(30_000)
  expect(wishes.fail).toHaveBeenCalledTimes(1)
})

// The first lease asks at once, as 20 s is less than the 30 s of notice. Each renewal then waits
// half its 20 s, which gives requests at 0, 10, 20, 30, 40, 50 and 60 s: seven.
it('does not ask without pause where leases are short', () => {
  wishes.refresh.mockImplementation(() => player.bind(leaseFor(20)))
  player.bind(leaseFor(20))
  vi.advanceTimersByTime(60_000)
  expect(wishes.refresh).toHaveBeenCalledTimes(7)
})

it('stays paused when a lease is renewed, and plays what is new', () => {
  player.bind(leaseFor(300))
  player.surface.value?.handlers.play()
  player.surface.value?.handlers.pause()
  const old = player.surface.value
  player.bind(leaseFor(300))
  expect(player.wantsToPlay()).toBe(false)
  // Events of the replaced surface must change nothing, not even report a failure.
  old?.handlers.play()
  old?.handlers.error({})
  expect([player.wantsToPlay(), wishes.fail.mock.calls.length]).toEqual([false, 0])
  player.bind(leaseFor(300, 2))
  expect(player.wantsToPlay()).toBe(true)
})
