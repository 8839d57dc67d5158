import { PAGE_ROUTES, type PageRoute } from '@/lib/routes/page-routes'
import { PAGE_TABLE } from '@/lib/routes/page-table'
import { ROOT_TABS, type RootTabId } from '@/lib/routes/root-tabs'
import { OTHER_ENTRIES, PAGE_DIRECTORY, PAGE_NAMES } from './page-directory'

export interface PageInspectorRoute {
  /** Without a leading slash. */
  readonly route: string
  readonly name: string
  /** The tabs that lead to it. It is filed under the first; a page that nobody has filed yet has none. */
  readonly tabs: readonly RootTabId[]
  /** How people reach it from each of them. */
  readonly entry: Readonly<Partial<Record<RootTabId, string>>>
  readonly note: string
  readonly parameters: readonly string[]
  /** A page for developers. */
  readonly internal: boolean
}

export type InspectorFilter = RootTabId | 'all' | 'unclassified'

export const INSPECTOR_TABS = ROOT_TABS.map(({ tabId, label }) => ({ id: tabId, label }))
export const INSPECTOR_TAB_ROUTES: readonly string[] = ROOT_TABS.map(({ routePath }) => routePath)

/** It is a part of the home page and can't be opened. */
const PART_OF_HOME = 'pages/consume/home-ad-carrier'

/** Every page that can be opened, in the order of the list of pages. */
export const INSPECTOR_ROUTES: readonly PageInspectorRoute[] = PAGE_ROUTES.filter(
  (route) => route !== PART_OF_HOME,
).map(describeRoute)

function describeRoute(route: PageRoute): PageInspectorRoute {
  const row = PAGE_DIRECTORY[route]
  const name = PAGE_NAMES[route] || PAGE_TABLE[route].titleText || route
  const tabs = wordsOf(row?.tabs).flatMap((word) => INSPECTOR_TABS.find(({ id }) => id === word)?.id ?? [])
  const entryFrom = (tab: RootTabId, place: number): string => {
    if (place === 0) return row?.entry ?? ''
    return OTHER_ENTRIES[route]?.[tab]?.replace('{name}', name) ?? `共享入口；${row?.note ?? ''}`
  }
  return {
    route,
    name,
    tabs,
    entry: Object.fromEntries(tabs.map((tab, place) => [tab, entryFrom(tab, place)])),
    note: row ? row.note : '新增路由，入口归属待确认',
    parameters: wordsOf(row?.keys),
    internal: /pages\/(debug|_preview)\//.test(route),
  }
}

function wordsOf(text = ''): string[] {
  return text.split(' ').filter(Boolean)
}

function belongsTo({ tabs }: PageInspectorRoute, filter: InspectorFilter): boolean {
  if (filter === 'all') return true
  return filter === 'unclassified' ? tabs.length === 0 : tabs.includes(filter)
}

export const countRoutes = (filter: InspectorFilter): number =>
  INSPECTOR_ROUTES.filter((entry) => belongsTo(entry, filter)).length

export function findInspectorRoutes(filter: InspectorFilter, search: string): PageInspectorRoute[] {
  const wanted = search.toLowerCase()
  return INSPECTOR_ROUTES.filter(
    (entry) => belongsTo(entry, filter) && `${entry.name} ${entry.route}`.toLowerCase().includes(wanted),
  )
}

/** What a tester reads of the way to a page, in the group that is open. */
export function wayTo({ entry, note }: PageInspectorRoute, filter: InspectorFilter): string {
  return (filter !== 'all' && filter !== 'unclassified' && entry[filter]) || note
}
