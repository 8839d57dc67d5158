/*
 * Runs the real brightness control and adapter against a fake phone with fake timers, to check how
 * readers change the screen's brightness and give it back. The phone lists each write that it is
 * asked for, refused ones too. The owed restore, its retry timer and the foreground flag are
 * module state that outlives a reader, so each test has to end with nothing owed.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { createScreenBrightnessAdapter } from '@/platform/screen-brightness'
import {
  createReaderBrightnessControl,
  restorePendingBrightness,
  setBrightnessForeground,
  type ReaderBrightnessState,
} from './reader-brightness'

/** A phone at half brightness, which does what it is told and keeps a list of it. */
const phone = { level: 0.5, sets: [] as number[], failures: 0 }

function openReader() {
  const states: ReaderBrightnessState[] = []
  const screen = createScreenBrightnessAdapter({
    read: async () => phone.level,
    async set(level) {
      phone.sets.push(level)
      // Counts down the writes still to be refused; a refused one leaves the level as it was.
      if (phone.failures > 0) {
        phone.failures -= 1
        throw new Error('refused')
      }
      phone.level = level
    },
  })
  return { ...createReaderBrightnessControl(screen, (state) => states.push(state)), states }
}

function pose(platform: 'ios' | 'android'): void {
  const system = { read: () => ({ family: 'app', platform }) }
  window.tavloShell = { ready: Promise.resolve(), modules: { system } }
}

beforeEach(() => {
  vi.useFakeTimers()
  vi.spyOn(console, 'warn').mockReturnValue()
  Object.assign(phone, { level: 0.5, sets: [], failures: 0 })
  pose('ios')
})

afterEach(async () => {
  // Refusals end first, since the restore below must succeed to clear the owed record and its
  // retry timer. The foreground is set again because a test may have left the app in the
  // background.
  phone.failures = 0
  setBrightnessForeground(true)
  await restorePendingBrightness()
  vi.useRealTimers()
  delete window.tavloShell
})

it.each([
  ['ios', 0.5],
  ['android', -1],
] as const)('keeps the level within bounds and gives the phone its own back (%s)', async (platform, given) => {
  pose(platform)
  const reader = openReader()
  await reader.enter()
  // 0.01 is raised to the lower bound 0.05, and 1.4 below is cut to 1. Entering only reads, so
  // these two and the restore are the only writes.
  expect(await reader.set(0.01)).toBe(true)
  expect(await reader.set(1.4)).toBe(true)
  expect(reader.states).toEqual([
    { status: 'ready', value: 0.5 },
    { status: 'ready', value: 0.05 },
    { status: 'ready', value: 1 },
  ])
  expect(await reader.leave()).toBe('restored')
  expect(phone.sets).toEqual([0.05, 1, given])
})

it('shows the chosen level again when the reader comes back', async () => {
  const reader = openReader()
  await reader.enter()
  await reader.set(0.4)
  await reader.leave()
  await reader.enter()
  expect(phone.level).toBe(0.4)
  expect(reader.states.at(-1)).toEqual({ status: 'ready', value: 0.4 })
})

it('applies only the last of several wishes', async () => {
  const reader = openReader()
  await reader.enter()
  // Each call outdates the one before it, so when the queue reaches 0.2 and 0.3 they answer true
  // without a write.
  expect(await Promise.all([reader.set(0.2), reader.set(0.3), reader.set(0.6)])).toEqual([true, true, true])
  expect(phone.sets).toEqual([0.6])
})

it('goes back to the level that holds when a wish fails', async () => {
  const reader = openReader()
  await reader.enter()
  await reader.set(0.8)
  phone.failures = 1
  expect(await reader.set(0.2)).toBe(false)
  // The phone still reads 0.8 after the refusal, so 0.8 is shown and also becomes the wish that
  // the next entry applies.
  expect(reader.states.at(-1)).toEqual({ status: 'retry', value: 0.8 })
  await reader.leave()
  await reader.enter()
  expect(phone.level).toBe(0.8)
})

it('tries to give the brightness back again and again, but never in the background', async () => {
  const reader = openReader()
  await reader.enter()
  await reader.set(0.9)
  // Used up by the try on leaving and the retries after 250, 750 and 2000 ms. With the write of
  // 0.9 that makes five entries in the list.
  phone.failures = 4
  expect(await reader.leave()).toBe('retrying')
  for (const [delayMs, tries] of [
    [250, 2],
    [750, 3],
    [2000, 4],
  ] as const) {
    await vi.advanceTimersByTimeAsync(delayMs - 1)
    expect(phone.sets).toHaveLength(tries)
    await vi.advanceTimersByTimeAsync(1)
    expect(phone.sets).toHaveLength(tries + 1)
  }
  // Clears the timer of the next retry, so even a minute later the phone still has the reader's
  // 0.9.
  setBrightnessForeground(false)
  await vi.advanceTimersByTimeAsync(60_000)
  expect(phone.level).toBe(0.9)
  setBrightnessForeground(true)
  await vi.advanceTimersByTimeAsync(0)
  expect(phone.level).toBe(0.5)
})

it('leaves a level alone that the user has chosen since', async () => {
  const reader = openReader()
  await reader.enter()
  await reader.set(0.9)
  phone.failures = 1
  await reader.leave()
  // The retry passes on the reader's own 0.9, by which this 0.3 can be told from a level that the
  // reader set.
  phone.level = 0.3
  await vi.advanceTimersByTimeAsync(60_000)
  expect(phone.level).toBe(0.3)
})

it('lets a second reader wait for what the first one owes, and enter by itself', async () => {
  const [first, second] = [openReader(), openReader()]
  await first.enter()
  await first.set(0.9)
  // One refusal meets the first reader's leave, the other the second reader's attempt to settle
  // that debt on entering. The retry after 250 ms succeeds and resumes the second reader, which
  // had no value to show until then.
  phone.failures = 2
  const left = first.leave()
  await second.enter()
  expect(await left).toBe('retrying')
  expect(second.states).toEqual([{ status: 'retry' }])
  await vi.advanceTimersByTimeAsync(250)
  expect(second.states.at(-1)).toEqual({ status: 'ready', value: 0.5 })
  expect(await first.set(0.1)).toBe(false)
})

it('refuses every level where the phone has no such control', async () => {
  const reader = createReaderBrightnessControl(createScreenBrightnessAdapter(), () => undefined)
  await reader.enter()
  expect(await reader.set(0.5)).toBe(false)
  expect(await reader.leave()).toBe('restored')
})
