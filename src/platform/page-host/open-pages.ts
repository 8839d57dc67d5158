import type { OpenCall, OpenPage, PageHooks } from './page-types'

export interface OpenPages {
  /** The bottom page first, the page that the user sees last. */
  readonly stack: readonly OpenPage[]
  /** Tab pages that were left. They live on until a relaunch. */
  readonly restingTabs: readonly OpenPage[]
}

export interface PageEvent {
  readonly name: keyof PageHooks
  readonly page: OpenPage
}

export const NO_PAGES: OpenPages = { stack: [], restingTabs: [] }

export function livingPages({ stack, restingTabs }: OpenPages): OpenPage[] {
  return [...restingTabs, ...stack]
}

export function withOpened(pages: OpenPages, { kind, inPlaceOf }: OpenCall, page: OpenPage): OpenPages {
  switch (kind) {
    case 'navigate':
      return { ...pages, stack: [...pages.stack, page] }
    case 'redirect':
      return { ...pages, stack: pages.stack.map((other) => (other.id === inPlaceOf?.id ? page : other)) }
    case 'relaunch':
      return { stack: [page], restingTabs: [] }
    case 'switchTab':
      return { stack: [page], restingTabs: livingPages(pages).filter((other) => other.isTabRoot && other !== page) }
  }
}

export function withoutTop(pages: OpenPages, count: number): OpenPages {
  return { ...pages, stack: pages.stack.slice(0, Math.max(1, pages.stack.length - count)) }
}

export function withoutPage(pages: OpenPages, place: number): OpenPages {
  return { ...pages, stack: pages.stack.filter((_, other) => other !== place) }
}

/** What the pages of the old stack are told before the new one is drawn. */
export function leavingEvents(before: OpenPages, after: OpenPages): PageEvent[] {
  const living = livingPages(after)
  const oldTop = before.stack.at(-1)
  const isCovered = oldTop && oldTop !== after.stack.at(-1) && living.includes(oldTop)
  const closed = livingPages(before)
    .filter((page) => !living.includes(page))
    .reverse()
  return [
    ...(isCovered ? [{ name: 'hide', page: oldTop } as const] : []),
    ...closed.map((page) => ({ name: 'unload', page }) as const),
  ]
}

/**
 * What the new top page is told once it is drawn. A page hears its `load` earlier, while it is drawn first: one that was
 * opened below others only now.
 */
export function arrivingEvents(
  before: OpenPages,
  after: OpenPages,
  wasReady: (page: OpenPage) => boolean,
): PageEvent[] {
  const page = after.stack.at(-1)
  if (!page || page === before.stack.at(-1)) return []
  return wasReady(page)
    ? [{ name: 'show', page }]
    : [
        { name: 'show', page },
        { name: 'ready', page },
      ]
}
