/*
 * Drives the orientation lock with a scripted phone that records its turns and its full-screen
 * state. One test follows requests that succeed, the other a queue in which earlier ones fail.
 */
import { afterEach, expect, it, vi } from 'vitest'
import { createOrientationLock } from './orientation'

/** A phone that turns, refuses or never answers, one word for each request. */
function openPhone(...answers: ('turns' | 'refuses' | 'hangs')[]) {
  const phone = { isFullScreen: false, turns: [] as string[] }
  const turnScreen = createOrientationLock(() => ({
    async lock(orientation) {
      // Once the answers have run out, the phone turns.
      const answer = answers.shift()
      if (answer === 'refuses') throw new Error('refused')
      if (answer === 'hangs') await new Promise(() => undefined)
      phone.turns.push(orientation)
    },
    isFullScreen: () => phone.isFullScreen,
    setFullScreen: (isFullScreen) => void (phone.isFullScreen = isFullScreen),
  }))
  return { phone, turnScreen }
}

afterEach(() => void vi.useRealTimers())

it.each([false, true])('gives back the full screen as it was before the first turn (%s)', async (wasFullScreen) => {
  const { phone, turnScreen } = openPhone()
  phone.isFullScreen = wasFullScreen
  // The second request finds the screen already filled by the first. It must not take that for the
  // state to give back.
  await Promise.all([turnScreen(true), turnScreen(true)])
  expect(phone.isFullScreen).toBe(true)
  await turnScreen(false)
  expect(phone).toEqual({
    isFullScreen: wasFullScreen,
    turns: ['landscape-primary', 'landscape-primary', 'portrait-primary'],
  })
})

it('turns back after a request that failed, and after one that was never answered', async () => {
  // The hanging request ends only by the lock's limit of 3000 ms, and the third one waits behind
  // it.
  vi.useFakeTimers()
  const { phone, turnScreen } = openPhone('refuses', 'hangs', 'turns')
  const outcomes = Promise.allSettled([turnScreen(true), turnScreen(true), turnScreen(false)])
  await vi.runAllTimersAsync()
  expect((await outcomes).map(({ status }) => status)).toEqual(['rejected', 'rejected', 'fulfilled'])
  // Neither failed request reached the recording of turns, and portrait still gave back the
  // full-screen state noted by the first.
  expect(phone).toEqual({ isFullScreen: false, turns: ['portrait-primary'] })
})
