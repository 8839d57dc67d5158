/*
 * Gives a page's modules a narrow view of it: its elements, its visibility, the connection and
 * objects they share. Subscriptions made through a scope are collected there, and `dispose` ends
 * those still open. Shared objects are kept outside it, by page record, so two scopes of one
 * record get the same ones.
 */
import type { ConnectionInformation } from './network'
import { pageElement, topPage, type PageRecord } from './page-host'
import { pageEvents } from './page-host/host'

/** What a view module may know of its page. There is one per page. */
export interface PageScope {
  find(id: string): HTMLElement | null
  visible(): boolean
  /** Called when the page is shown or hidden. */
  onVisible(listener: () => void): () => void
  connection(): { saveData?: boolean; effectiveType?: string }
  onConnection(listener: () => void): () => void
  /** Pools and queues that all modules of the page use together. */
  shared<T>(key: string, create: () => T): T
}

const sharedOfPages = new WeakMap<PageRecord, Map<string, unknown>>()

export function createPageScope(page: PageRecord): PageScope & { dispose(): void } {
  const removers = new Set<() => void>()
  // The returned function takes itself out of the set first, so a subscription that was ended by
  // hand isn't ended again by `dispose`.
  const keep = (remove: () => void): (() => void) => {
    const end = (): void => {
      removers.delete(end)
      remove()
    }
    removers.add(end)
    return end
  }
  const connection = (navigator as Navigator & { connection?: ConnectionInformation }).connection

  return {
    // Escaped because an id such as "1a" is no valid selector as it stands. Null also when the
    // page has no element.
    find: (id) => pageElement(page)?.querySelector<HTMLElement>(`#${CSS.escape(id)}`) ?? null,
    visible: () => topPage() === page && !document.hidden,
    onVisible(listener) {
      const stops = [pageEvents.on(page, 'show', listener), pageEvents.on(page, 'hide', listener)]
      return keep(() => stops.forEach((stop) => stop()))
    },
    connection: () => ({ saveData: connection?.saveData, effectiveType: connection?.effectiveType }),
    onConnection(listener) {
      connection?.addEventListener('change', listener)
      return keep(() => connection?.removeEventListener('change', listener))
    },
    shared<T>(key: string, create: () => T): T {
      const shared = sharedOfPages.get(page) ?? new Map<string, unknown>()
      sharedOfPages.set(page, shared)
      // Asks for the key and not for the value, so `create` runs once even if it gave undefined.
      // Modules that use one key must agree on its type.
      if (!shared.has(key)) shared.set(key, create())
      return shared.get(key) as T
    },
    dispose: () => removers.forEach((remove) => remove()),
  }
}
