import { SCREEN_REGISTRY, type ScreenRegistryEntry } from './screen-registry'

export type RootTabId = 'home' | 'launch' | 'create' | 'message' | 'me'

export interface RootTabDefinition {
  readonly tabId: RootTabId
  readonly label: string
  /** The key by which the tab bar picks its pictures. */
  readonly icon: 'home' | 'premiere' | 'create' | 'messages' | 'profile'
  readonly screenId: string
  /** Without a leading slash. */
  readonly routePath: string
}

export interface RootTab extends RootTabDefinition {
  readonly requiresAuth: boolean
}

export const ROOT_TAB_DEFINITIONS: readonly RootTabDefinition[] = [
  { tabId: 'home', label: '首页', icon: 'home', screenId: 'home', routePath: 'pages/consume/home' },
  { tabId: 'launch', label: '首映礼', icon: 'premiere', screenId: 'conference', routePath: 'pages/launch/conference' },
  { tabId: 'create', label: '创作', icon: 'create', screenId: 'create-entry', routePath: 'pages/create/create-entry' },
  { tabId: 'message', label: '消息', icon: 'messages', screenId: 'messages', routePath: 'pages/social/messages' },
  { tabId: 'me', label: '我的', icon: 'profile', screenId: 'mine-home', routePath: 'pages/me/mine-home' },
]

/** A tab whose screen is missing or lives elsewhere stops the start, so that the two tables can't drift apart. */
export function resolveRootTabs(
  definitions: readonly RootTabDefinition[],
  registry: readonly ScreenRegistryEntry[],
): readonly RootTab[] {
  return definitions.map((tab) => {
    const screen = registry.find((entry) => entry.screenId === tab.screenId)
    if (!screen) throw new Error(`mobile-navigation: missing registry screen ${tab.screenId}`)
    if (screen.routePath !== tab.routePath) {
      const drift = `${screen.routePath} !== ${tab.routePath}`
      throw new Error(`mobile-navigation: registry routePath drift for ${tab.screenId}: ${drift}`)
    }
    return { ...tab, requiresAuth: screen.requiresAuth }
  })
}

export const ROOT_TABS = resolveRootTabs(ROOT_TAB_DEFINITIONS, SCREEN_REGISTRY)

const HOME_ROUTE = '/pages/consume/home'

/** The route without its leading slash and query. */
export function routePathOf(url: string | null | undefined): string {
  return beforeQuery(url ?? '').replace(/^\//, '')
}

export function rootTabIdOf(url: string | null | undefined, tabs: readonly RootTab[] = ROOT_TABS): RootTabId | null {
  const route = routePathOf(url)
  return tabs.find((tab) => tab.routePath === route)?.tabId ?? null
}

export function isRootTabRoute(url: string | null | undefined): boolean {
  return rootTabIdOf(url) !== null
}

export function rootTabUrl(tabId: RootTabId): string {
  const tab = ROOT_TABS.find((candidate) => candidate.tabId === tabId)
  if (!tab) throw new Error(`unknown root tab ${tabId}`)
  return `/${tab.routePath}`
}

/** The tab root that a page belongs to by its area: "/pages/me/mine-home" for every page of "pages/me". */
export function resolveRootTabRoute(url: string | null | undefined, tabs: readonly RootTab[] = ROOT_TABS): string {
  const route = routePathOf(decodeOrKeep(url ?? ''))
  const areaOf = (path: string) => path.split('/').slice(0, 2).join('/')
  const tab =
    tabs.find(({ routePath }) => routePath === route) ??
    tabs.find(({ routePath }) => areaOf(routePath) === areaOf(route))
  return tab ? `/${tab.routePath}` : HOME_ROUTE
}

function beforeQuery(url: string): string {
  return url.split('?', 1)[0] ?? ''
}

function decodeOrKeep(text: string): string {
  try {
    return decodeURIComponent(text)
  } catch {
    return text
  }
}
