/*
 * Hands each event of a page to the hooks that hear about every page, then to that page's own
 * listeners, and asks back handlers whether the page stays. `emit` notes the new state before it
 * calls anyone, so a listener that asks `isReady` or `isShown` gets the answer that fits the
 * event. The ready mark is kept; the shown one is reactive and goes with `hide` or `unload`.
 * Listeners hang weakly on the page record, so the same record must be passed each time.
 */
import { shallowReactive } from 'vue'
import { writeLog } from '@/platform/log'
import type { BackOrigin, PageHooks, PageRecord } from './page-types'

type EventName = keyof PageHooks
type BackHandler = (origin: BackOrigin) => boolean

interface PageListeners {
  readonly events: Set<{ name: EventName; listener: (page: PageRecord) => void }>
  readonly back: Set<{ handler: BackHandler }>
}

export type PageEvents = ReturnType<typeof createPageEvents>

/** Who listens to pages: hooks for all of them, and each page's own components. Every subscription gives its remover. */
export function createPageEvents() {
  const hooks = new Set<PageHooks>()
  const listeners = new WeakMap<PageRecord, PageListeners>()
  const readyPages = new WeakSet<PageRecord>()
  const shownPages = shallowReactive(new Set<PageRecord>())

  function listenersOf(page: PageRecord): PageListeners {
    const known = listeners.get(page) ?? { events: new Set(), back: new Set() }
    listeners.set(page, known)
    return known
  }

  return {
    addHooks: (added: PageHooks) => addTo(hooks, added),
    on: (page: PageRecord, name: EventName, listener: (page: PageRecord) => void) =>
      addTo(listenersOf(page).events, { name, listener }),
    onBack: (page: PageRecord, handler: BackHandler) => addTo(listenersOf(page).back, { handler }),

    isReady: (page: PageRecord): boolean => readyPages.has(page),
    isShown: (page: PageRecord): boolean => shownPages.has(page),

    emit(name: EventName, page: PageRecord): void {
      if (name === 'ready') readyPages.add(page)
      if (name === 'show') shownPages.add(page)
      if (name === 'hide' || name === 'unload') shownPages.delete(page)
      // Copies are walked, so a listener may remove itself meanwhile. The page's own are picked
      // before the hooks run: one that a hook adds now misses this event.
      const own = [...listenersOf(page).events].filter((entry) => entry.name === name)
      for (const hook of Array.from(hooks)) attempt(() => hook[name]?.(page))
      for (const { listener } of own) attempt(() => listener(page))
    },

    /** The newest listener is asked first: an overlay before the page below it. */
    wantsToStay(page: PageRecord, origin: BackOrigin): boolean {
      // The first handler that returns true ends the asking. One that throws counts as not wanting
      // to stay.
      return [...listenersOf(page).back].reverse().some(({ handler }) => attempt(() => handler(origin)) === true)
    },
  }
}

function addTo<Entry>(entries: Set<Entry>, entry: Entry): () => void {
  entries.add(entry)
  return () => void entries.delete(entry)
}

/** One listener's fault must not keep the others, or the navigation, from going on. */
function attempt<Value>(action: () => Value): Value | undefined {
  try {
    return action()
  } catch (error) {
    writeLog({ level: 'error', source: 'platform/page-host', message: '[page-host] a page listener failed', error })
    return undefined
  }
}
