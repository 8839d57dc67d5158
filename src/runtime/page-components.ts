import { h } from 'vue'
import LostPage from '@/components/state/LostPage.vue'
import { settleWithin } from '@/lib/settle-within'
import { isPageRoute } from '@/lib/routes/page-routes'
import { loadTwice } from '@/platform/late-code'
import type { PageModule } from './all-pages'

/** A connection that stalls tells nothing. */
const LIMIT_MS = 15_000

/** Nearly every start begins with these two. */
const FIRST_PAGES: Record<string, () => Promise<PageModule>> = {
  'pages/consume/home': () => import('../pages/consume/home.vue'),
  'pages/auth/app-startup': () => import('../pages/auth/app-startup.vue'),
}

// The table of all pages grows with every one, so it isn't part of the start.
const loadPageTable = () => import('./all-pages')

/** Has it ready for the next page. */
export function expectPageTable(): void {
  // A failure doesn't matter: opening a page loads the table again.
  loadPageTable().catch(() => undefined)
}

export function pageLoader(route: string): (() => Promise<PageModule>) | undefined {
  if (!isPageRoute(route)) return undefined
  const load = FIRST_PAGES[route] ?? (async () => (await loadPageTable()).loadPage(route))
  return __PHONE__ ? load : () => loadOrSay(load)
}

/** In a browser a page whose code doesn't come opens all the same, and says so. */
async function loadOrSay(load: () => Promise<PageModule>): Promise<PageModule> {
  try {
    return await settleWithin(loadTwice(load), LIMIT_MS, () => new Error('The page takes too long'))
  } catch {
    return { default: () => h(LostPage, { load }) }
  }
}
