/*
 * Runs `showScopedToast` against the real message state on fake timers, so that lifetimes and the
 * 50 ms relevance checks move only when a test advances them. Most tests flip `isRelevant` and
 * then step one interval.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { emitAppVisibility } from '@/platform/app-visibility'
import { messages } from '@/platform/messages/message-state'
import { showScopedToast } from './scoped-toast'

const shownText = () => messages.state.toast?.text

beforeEach(() => void vi.useFakeTimers())
// The message state is shared by the tests, so a toast left standing would show up in the next
// one.
afterEach(() => {
  messages.hideToast()
  vi.useRealTimers()
})

it('takes a word back as soon as its page is left', () => {
  let isRelevant = true
  showScopedToast('已保存', () => isRelevant)
  vi.advanceTimersByTime(500)
  expect(shownText()).toBe('已保存')
  isRelevant = false
  vi.advanceTimersByTime(50)
  expect(shownText()).toBeUndefined()
})

it('waits for somebody who is in another app, and takes back what no longer concerns them', () => {
  let isRelevant = true
  emitAppVisibility('hidden')
  showScopedToast('保存失败', () => isRelevant)
  // Far beyond both the 1800 ms lifetime and the 10 s watch, yet neither is used up, since hidden
  // time isn't counted.
  vi.advanceTimersByTime(60_000)
  emitAppVisibility('visible')
  vi.advanceTimersByTime(1000)
  expect(shownText()).toBe('保存失败')
  isRelevant = false
  vi.advanceTimersByTime(50)
  expect(shownText()).toBeUndefined()
})

it('stands below what has failed, and is taken back alone', () => {
  let isRelevant = true
  messages.showToast({ text: '《月光》：保存失败', durationMs: 3500, isFailure: true })
  showScopedToast('已保存', () => isRelevant)
  // The word outlives its own 1800 ms beside the failure, and its watch still runs at 3500 ms.
  vi.advanceTimersByTime(3500)
  expect(messages.state.toasts.map(({ text }) => text)).toEqual(['《月光》：保存失败', '已保存'])
  isRelevant = false
  vi.advanceTimersByTime(50)
  expect(shownText()).toBe('《月光》：保存失败')
})

it('leaves a newer word alone', () => {
  let isRelevant = true
  showScopedToast('已保存', () => isRelevant)
  showScopedToast('稍后再试')
  // The second call has already ended the first watch, so this change reaches nothing.
  isRelevant = false
  vi.advanceTimersByTime(1750)
  expect(shownText()).toBe('稍后再试')
})

it.each([
  ['blank', ' ', () => true],
  ['about a page that is gone', '已保存', () => false],
  [
    'about something that cannot be told',
    '已保存',
    () => {
      throw new Error('gone')
    },
  ],
])('says nothing that is %s', (_name, text, isRelevant) => {
  showScopedToast(text, isRelevant)
  expect(shownText()).toBeUndefined()
})
