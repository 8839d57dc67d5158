/*
 * Runs the store on a plain map in place of the platform's storage and passes the times by hand
 * wherever a result depends on them.
 */
import { expect, it } from 'vitest'
import { createStartupSeenStore, shouldShowStartup } from './startup-seen'

const DAY_MS = 86_400_000

function storeWith(entries: Record<string, unknown>) {
  const values = new Map(Object.entries(entries))
  return createStartupSeenStore({
    get: <T>(key: string) => values.get(key) as T | undefined,
    set: (key, value) => void values.set(key, value),
  })
}

it('shows the welcome page once a day', () => {
  const seen = storeWith({})
  expect(shouldShowStartup({ now: DAY_MS, lastShownAt: seen.lastShownAt() })).toBe(true)
  seen.markSeen(DAY_MS)
  expect(seen.hasSeen()).toBe(true)
  // One millisecond short of a full day, which the next line completes.
  expect(shouldShowStartup({ now: 2 * DAY_MS - 1, lastShownAt: seen.lastShownAt() })).toBe(false)
  expect(shouldShowStartup({ now: 2 * DAY_MS, lastShownAt: seen.lastShownAt() })).toBe(true)
  // The stored time lies after 1, as when a clock was set back.
  expect(shouldShowStartup({ now: 1, lastShownAt: seen.lastShownAt() })).toBe(true)
})

// `Number` makes 0 of a blank text, which would pass as a time, so the store checks for blank
// after trimming.
it.each(['', ' ', 'soon', '-5', 'Infinity'])('takes the stored time "%s" for none', (text) => {
  expect(storeWith({ 'lumo.app.startup.lastShownAt': text }).lastShownAt()).toBeNull()
})

it('lives with a storage that refuses everything', () => {
  const refuse = () => {
    throw new Error('full')
  }
  const seen = createStartupSeenStore({ get: refuse, set: refuse })
  seen.markSeen()
  expect([seen.hasSeen(), seen.lastShownAt()]).toEqual([false, null])
})
