/*
 * Checks `suspendPagePopGesture` against a posed gesture whose style can be read and whose `set`
 * can be told to throw a number of times. Each test poses its own gesture, and as holders are
 * counted per gesture object, no count carries over.
 */
import { afterEach, expect, it, vi } from 'vitest'
import { suspendPagePopGesture } from './page-pop-gesture'

function poseGesture(style?: string) {
  const phone = { style, failures: 0 }
  return {
    phone,
    gesture: {
      read: () => phone.style,
      set(next: string) {
        if (phone.failures > 0) {
          phone.failures -= 1
          throw new Error('window is gone')
        }
        phone.style = next
      },
    },
  }
}

afterEach(() => void vi.useRealTimers())

it('gives the swipe back only when the last sheet has closed, each counting once', () => {
  const { phone, gesture } = poseGesture()
  const releases = [suspendPagePopGesture(gesture), suspendPagePopGesture(gesture)]
  expect(phone.style).toBe('none')
  releases[0]?.()
  // The same release again must not count: with two holders, counting it twice would reach zero
  // and give the swipe back too early.
  releases[0]?.()
  expect(phone.style).toBe('none')
  releases[1]?.()
  expect(phone.style).toBe('close')
})

it('leaves a swipe alone that was off before', () => {
  const { phone, gesture } = poseGesture('none')
  suspendPagePopGesture(gesture)?.()
  expect(phone.style).toBe('none')
})

it('tries once more when the swipe could not be given back', () => {
  vi.useFakeTimers()
  const { phone, gesture } = poseGesture('close')
  const release = suspendPagePopGesture(gesture)
  // Set after suspending, so that switching off works and the single failure hits the release; the
  // retry 100 ms later succeeds.
  phone.failures = 1
  release?.()
  expect(phone.style).toBe('none')
  vi.advanceTimersByTime(100)
  expect(phone.style).toBe('close')
})
