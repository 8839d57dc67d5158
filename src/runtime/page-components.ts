import type { Component } from 'vue'
import { PAGE_TABLE } from '@/lib/routes/page-table'

type PageModule = { default: Component }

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
  if (!(route in PAGE_TABLE)) return undefined
  return FIRST_PAGES[route] ?? (async () => (await loadPageTable()).loadPage(route))
}
