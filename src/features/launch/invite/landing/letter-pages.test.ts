/*
 * These tests run the letter's stages on fake timers and check that it ends up open, on page 1,
 * however its film or reader behaves. Swipes are then tried on a letter that is already open.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { closePageSetups, openPageSetup } from '../../../../../tests/support/page-setup'
import { useLetterPages } from './use-letter-pages'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => {
  closePageSetups()
  vi.useRealTimers()
})

const open = (isAtOnce = false) => openPageSetup(() => useLetterPages(isAtOnce))

it('opens the letter soon, whatever its film does', () => {
  const slow = open().result
  vi.advanceTimersByTime(3000)
  expect(slow.stage.value).toBe('arriving')
  // This film reports its start 100 ms before the 3000 ms limit, which restarts the wait at 5000
  // ms. Arrival then takes 3300 ms, so 8400 ms covers both.
  const stuck = open().result
  vi.advanceTimersByTime(2900)
  stuck.watchFilm()
  vi.advanceTimersByTime(5100 + 3300)
  expect([slow.page.value, stuck.page.value, stuck.stage.value]).toEqual([1, 1, 'ready'])
})

it('finds the letter open for whoever skips its film, comes back or has an old one', () => {
  const [skipped, left, old] = [open(), open(), open(true)]
  skipped.result.open()
  left.hide()
  expect([skipped, left, old].map(({ result }) => [result.stage.value, result.page.value])).toEqual(
    Array(3).fill(['ready', 1]),
  )
  left.result.turn()
  // Hiding a letter that is already open must not turn it back to page 1.
  left.hide()
  expect(left.result.page.value).toBe(0)
})

it.each([
  ['a short swipe', 30, 0, 1],
  ['a swipe across', -40, 12, 0],
  ['a swipe that rather goes down', 40, 60, 1],
])('answers %s', (_, across, along, page) => {
  const { result } = open(true)
  result.startSwipe({ clientX: 200, clientY: 200 })
  result.endSwipe({ clientX: 200 + across, clientY: 200 + along })
  expect(result.page.value).toBe(page)
})
