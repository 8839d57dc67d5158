/*
 * Checks when the hall's sound begins, pauses and goes on, with a fake player that records its
 * calls.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { effectScope, nextTick, ref } from 'vue'
import { useLobbySound } from './use-lobby-sound'

/**
 * Shared by the whole file, so its calls are cleared before each test.
 */
const player = { start: vi.fn(), pause: vi.fn(), setCrowdVolume: vi.fn(), destroy: vi.fn() }

beforeEach(() => {
  vi.clearAllMocks()
  vi.useFakeTimers()
})
afterEach(() => void vi.useRealTimers())

it('begins by itself after three seconds that somebody looks at, and goes on after each absence until it is turned off', async () => {
  const isHeard = ref(true)
  const scope = effectScope()
  const sound = scope.run(() => useLobbySound({ isHeard: () => isHeard.value, offersSound: true }, () => player))
  const look = async (looks: boolean) => {
    isHeard.value = looks
    // The watcher on isHeard runs only after this tick.
    await nextTick()
  }
  vi.advanceTimersByTime(2000)
  await look(false)
  // Ten seconds away don't count: the prompt needs three seconds of looking, here two before the
  // absence and one after.
  vi.advanceTimersByTime(10_000)
  expect([sound?.state.open, player.start.mock.calls.length]).toEqual(['prompt', 0])
  await look(true)
  vi.advanceTimersByTime(1000)
  expect([sound?.state.open, player.start.mock.calls.length]).toEqual([null, 1])
  await look(false)
  await look(true)
  expect(player.start).toHaveBeenCalledTimes(2)
  // After this, coming back no longer starts the player, so the count stays at 2.
  sound?.turnOff()
  await look(false)
  await look(true)
  expect(player.start).toHaveBeenCalledTimes(2)
  scope.stop()
  expect(player.destroy).toHaveBeenCalledOnce()
})
