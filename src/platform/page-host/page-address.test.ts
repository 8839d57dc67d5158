/*
 * Checks how the browser's history is kept in step with the open pages, against a small imitation
 * of a window's history that can ignore writes, drop old entries and move late. `follow` is given
 * the wanted entries, bottom page first, and the tests then look at which numbers stand in the
 * history and which entry is present. Fake timers drive both the imitation's delayed moves and the
 * waiting of the code under test.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { createPageAddress, type AddressEntry } from './page-address'

// What a browser does only to people, not to the one that runs the browser tests.

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

interface BrowserOptions {
  /** Writes that the browser ignores because there were too many. */
  ignoredWrites?: number
  /** Entries that stand there before the app, the present one last. */
  entries?: unknown[]
}

/** A window's history as Chromium keeps it: 50 entries, and silence when one is out of reach. */
function openBrowser({ ignoredWrites = 0, entries = [null] }: BrowserOptions = {}) {
  let index = entries.length - 1
  let ignored = ignoredWrites
  const target = new EventTarget()
  // An ignored write neither throws nor reports anything, so the caller can notice it only by
  // looking at the state afterwards.
  const write = (change: () => void): void => {
    if (ignored > 0) ignored -= 1
    else change()
  }
  const history = {
    get state() {
      return entries[index]
    },
    get length() {
      return entries.length
    },
    pushState: (state: unknown) =>
      write(() => {
        // Pushing cuts off whatever lay ahead of the present entry, as in a browser.
        entries.splice(index + 1, Infinity, state)
        if (entries.length > 50) entries.shift()
        index = entries.length - 1
      }),
    replaceState: (state: unknown) => write(() => void (entries[index] = state)),
    go(delta: number) {
      // In a browser a move by 0 reloads the document, so a caller that computes such a distance
      // has to skip the move.
      if (delta === 0) throw new Error('reloads the app')
      if (!(index + delta in entries)) return
      // The present entry changes some time after the call, together with `popstate`. Code that
      // reads the state right after `go` still sees the old one.
      setTimeout(() => {
        index += delta
        target.dispatchEvent(new Event('popstate'))
      }, 5)
    },
  }
  const location = { pathname: '/', search: '', hash: '' }
  const browser = Object.assign(target, { history, location }) as unknown as Window
  return { browser, history, present: () => entries[index], numbers: () => entries.map(numberOf) }
}

const numberOf = (state: unknown): unknown => (state as AddressEntry | null)?.number
const pagesUpTo = (last: number): AddressEntry[] =>
  Array.from({ length: last + 1 }, (_, number) => ({ number, url: `/page-${number}` }))

it('writes again what the browser has ignored', async () => {
  const { browser, numbers } = openBrowser({ ignoredWrites: 3 })
  void createPageAddress(browser, vi.fn()).follow(pagesUpTo(1))
  // Trying again at once would keep the browser busy, and ignoring.
  await vi.advanceTimersByTimeAsync(100)
  // The entry that was there from the start has null as its state, hence no number.
  expect(numbers()).toEqual([undefined])
  await vi.advanceTimersByTimeAsync(10_000)
  expect(numbers()).toEqual([-1, 0, 1])
})

it('finds its way to the first page when the browser has dropped the oldest entries', async () => {
  const { browser, present, numbers } = openBrowser()
  const onUserMove = vi.fn()
  const address = createPageAddress(browser, onUserMove)
  // 71 pages and the entry numbered -1 beneath them make 72. The history holds 50, so 21 to 70
  // remain and a move by -70 would be met with silence.
  await address.follow(pagesUpTo(70))
  const first = { number: 0, url: '/home' }
  void address.follow([first])
  await vi.advanceTimersByTimeAsync(100)
  expect(present()).toEqual(first)
  await address.follow([first, { number: 1, url: '/next' }])
  // The oldest entry left now stands for page 0, and pushing page 1 has cut off the rest.
  expect(numbers()).toEqual([0, 1])
  // The address's own moves fire `popstate` too, and must not be taken for the user's.
  expect(onUserMove).not.toHaveBeenCalled()
})

// In the first case 41 entries remain, 20 to 60, with 60 present. In the second, 7 stands alone
// with nothing to go back to.
it.each([
  ['in the middle of a long history', pagesUpTo(60).slice(20)],
  ['on the oldest entry that is left', pagesUpTo(7).slice(7)],
])('takes the present entry for the first page after a reload %s', async (_, entries) => {
  const { browser, present } = openBrowser({ entries })
  void createPageAddress(browser, vi.fn()).follow([{ number: 0, url: '/home' }])
  await vi.advanceTimersByTimeAsync(600)
  expect(present()).toEqual({ number: 0, url: '/home' })
})

it('leaves no number out for a page that was closed below another one, so that the way back is as long as it seems', async () => {
  const { browser, numbers, present } = openBrowser()
  const address = createPageAddress(browser, vi.fn())
  const [home, , reader] = pagesUpTo(2)
  await address.follow([home!, reader!])
  // Number 1 has an entry although no page was given for it, so going from 2 to 0 is two steps in
  // the history as well.
  expect(numbers()).toEqual([-1, 0, 1, 2])
  void address.follow([home!])
  await vi.advanceTimersByTimeAsync(100)
  expect(present()).toEqual(home)
})

it('names the page that has taken the place of another one below, once its user is back there', async () => {
  const { browser, history, present } = openBrowser()
  const [home, author, reader] = pagesUpTo(2) as [AddressEntry, AddressEntry, AddressEntry]
  const profile = { ...author, url: '/profile' }
  // Answers a move as the app would: at number 1 the first two pages are left, home and profile.
  const address = createPageAddress(browser, ({ number }) => void address.follow([home, profile].slice(0, number + 1)))
  await address.follow([home, author, reader])
  await address.follow([home, profile, reader])
  // `replaceState` reaches the present entry alone, so the one below can get its new name only
  // once the user stands on it.
  expect(present()).toEqual(reader)
  history.go(-1)
  await vi.advanceTimersByTimeAsync(100)
  expect(present()).toEqual(profile)
})

it('lets pages open while it is on its way back', async () => {
  const { browser, numbers } = openBrowser()
  const address = createPageAddress(browser, vi.fn())
  await address.follow(pagesUpTo(3))
  void address.follow(pagesUpTo(0))
  // This comes before the delayed move back has arrived. The new page 1 must wait for it, and then
  // takes the place of the old entries 1 to 3.
  void address.follow([...pagesUpTo(0), { number: 1, url: '/other' }])
  await vi.advanceTimersByTimeAsync(100)
  expect(numbers()).toEqual([-1, 0, 1])
})
