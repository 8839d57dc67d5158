import { isObjectRecord } from '@/lib/object-record'
import { pause } from '@/lib/pause'

/** What the app writes into the browser's history: a number, counted up from the first page, and the page it shows. */
export interface AddressEntry {
  readonly number: number
  /** With a leading slash: "/pages/consume/player?releaseId=r1". */
  readonly url: string
}

/** Below the first page lies one more entry. Going back to it means leaving the app. */
export const WAY_OUT = -1

/** Chromium goes nowhere, and says nothing, when an entry is no longer there. */
const STEP_LIMIT_MS = 500
/** Browsers ignore an app that writes too many entries in a few seconds. */
const REFUSED_WRITE_PAUSE_MS = 1000

export type PageAddress = ReturnType<typeof createPageAddress>

/**
 * The browser's history and address. They follow the open pages, beginning with the first call of `follow`; what the
 * user does to them is reported, and whether the browser has drawn it as a swipe already.
 */
export function createPageAddress(browser: Window, onUserMove: (entry: AddressEntry, isDrawn: boolean) => void) {
  const { history, location } = browser
  const loaded = readAddressEntry(history)
  // A link to a page arrives as a path. From then on the page stands behind the "#".
  const base = location.pathname.startsWith('/pages/') ? '/' : location.pathname + location.search
  /** The entries that the history is known to hold. */
  const known = new Map<number, string>()
  let position = loaded?.number ?? WAY_OUT
  let wanted: readonly AddressEntry[] = []
  let isFollowing = false
  let ownStep: { readonly target: number; end(): void } | undefined

  if (loaded) known.set(loaded.number, loaded.url)
  browser.addEventListener('popstate', noticeMove)

  function noticeMove(event: PopStateEvent): void {
    // An address that was edited by hand has no number yet.
    const entry = readAddressEntry(history) ?? { number: position + 1, url: location.hash.slice(1) }
    position = entry.number
    known.set(entry.number, entry.url)
    const isOwn = ownStep?.target === position
    ownStep?.end()
    if (!isOwn && wanted.length > 0) onUserMove(entry, event.hasUAVisualTransition === true)
  }

  /** Makes history and address those of the given pages, the top page last. */
  async function follow(pages: readonly AddressEntry[]): Promise<void> {
    wanted = pages
    if (isFollowing) return
    isFollowing = true
    for (let step = nextStep(); step; step = nextStep()) await step()
    isFollowing = false
  }

  function nextStep(): (() => Promise<void>) | undefined {
    const top = wanted.at(-1)
    if (!top) return undefined
    if (!readAddressEntry(history)) return () => write('replaceState', { number: position, url: top.url })
    const isBehind = position < top.number
    if (position > top.number || (isBehind && known.get(top.number) === top.url)) return () => goTo(top.number)
    // A page that was closed below others has left its number out. The history has none left out.
    const next = wanted.find((entry) => entry.number > position) ?? top
    if (isBehind) return () => write('pushState', { ...next, number: position + 1 })
    return known.get(position) === top.url ? undefined : () => write('replaceState', top)
  }

  async function goTo(number: number): Promise<void> {
    // The browser keeps a limited number of entries and drops the oldest.
    const oldest = Math.max(...known.keys()) - (history.length - 1)
    const target = Math.max(number, oldest)
    if (target !== position) await move(target)
    if (position === number) return
    // There is no such entry any more: the present one takes its place.
    known.delete(number)
    position = number
  }

  function move(target: number): Promise<void> {
    return new Promise((resolve) => {
      const timer = setTimeout(end, STEP_LIMIT_MS)
      function end(): void {
        clearTimeout(timer)
        ownStep = undefined
        resolve()
      }
      ownStep = { target, end }
      history.go(target - position)
    })
  }

  /** After a reload the history leads to pages of which the app knows nothing yet. Nothing when it doesn't go so far back. */
  async function findEntry(number: number): Promise<AddressEntry | undefined> {
    if (!known.has(number)) await move(number)
    const url = known.get(number)
    return url === undefined ? undefined : { number, url }
  }

  async function write(method: 'pushState' | 'replaceState', entry: AddressEntry): Promise<void> {
    try {
      history[method](entry, '', `${base}#${entry.url}`)
    } catch {
      // Some browsers throw where others ignore the call.
    }
    const written = readAddressEntry(history)
    if (written?.number !== entry.number || written.url !== entry.url) return pause(REFUSED_WRITE_PAUSE_MS)
    if (method === 'pushState') for (const number of known.keys()) if (number > entry.number) known.delete(number)
    position = entry.number
    known.set(entry.number, entry.url)
  }

  return { follow, findEntry, leaveApp: () => history.back() }
}

export function readAddressEntry({ state }: History): AddressEntry | undefined {
  return isAddressEntry(state) ? state : undefined
}

function isAddressEntry(state: unknown): state is AddressEntry {
  return isObjectRecord(state) && typeof state.number === 'number' && typeof state.url === 'string'
}
