/*
 * Checks who gets a receipt, how often and for how long. Fake timers move the two minutes on,
 * while `owner` and the real session change separately, since a slot looks at both.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { monotonicNowMs, noteServerTime } from '@/platform/clock'
import { signInAs, signOut } from '../../../tests/support/account-app'
import { createReceiptSlot } from './receipt-slot'

let owner = ''
beforeEach(() => {
  vi.useFakeTimers()
  owner = 'lin'
  signInAs('lin')
})
afterEach(() => {
  signOut()
  vi.useRealTimers()
})

const open = () => {
  const slot = createReceiptSlot<string>({ prefix: 'soup-', readOwner: () => owner })
  return { slot, key: slot.issue('done') }
}

it('shows a receipt once, to whoever has its key', () => {
  const { slot, key } = open()
  expect(key).toMatch(/^soup-/)
  expect(slot.take('')).toBeNull()
  expect(slot.take(`${key} `)).toBeNull()
  expect(slot.take(key)).toBe('done')
  expect(slot.take(key)).toBeNull()
})

it('keeps it for two minutes', () => {
  const { slot, key } = open()
  vi.advanceTimersByTime(119_999)
  const second = slot.issue('done again')
  // One millisecond of the first receipt's time is left: it is gone because the second took its
  // place.
  expect(slot.take(key)).toBeNull()
  // A browser may learn only now that the phone's clock is a day ahead.
  noteServerTime(Date.now() - 86_400_000, monotonicNowMs())
  // The wait must run out after exactly 120 seconds, although the corrected clock has just gone
  // back a day.
  vi.advanceTimersByTime(120_000)
  expect(slot.take(second)).toBeNull()
})

it('shows it to nobody else, and to nobody after a sign-out', () => {
  const { slot, key } = open()
  owner = 'zhou'
  expect(slot.take(key)).toBeNull()
  // The owner matches again, so only the end of the session can have cleared the receipt.
  owner = 'lin'
  signOut()
  expect(slot.take(key)).toBeNull()
  owner = ''
  expect(slot.issue('done')).toBe('')
})

it('needs no owner where somebody is signed out by what they have done', () => {
  // Without `readOwner` the slot doesn't listen for the session's end.
  const slot = createReceiptSlot<string>({ prefix: 'soup-' })
  const key = slot.issue('done')
  signOut()
  expect(slot.take(key)).toBe('done')
})
