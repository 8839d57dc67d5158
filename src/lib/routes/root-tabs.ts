/**
 * Holds the tabs at the root of the app and answers which of them an address means. Two kinds of
 * match exist: rootTabIdOf takes only the tab's own page, while resolveRootTabRoute falls back to
 * the page's area and then to home. Routes are stored without a leading slash, and the functions
 * that give a route to open put it back.
 */
export type RootTabId = 'home' | 'launch' | 'create' | 'message' | 'me'

export interface RootTab {
  readonly tabId: RootTabId
  readonly label: string
  /** The key by which the tab bar picks its pictures. */
  readonly icon: 'home' | 'premiere' | 'create' | 'messages' | 'profile'
  /** In the registry of screens, which `root-tab-screens.ts` compares. */
  readonly screenId: string
  /** Without a leading slash. */
  readonly routePath: string
  /**
   * Has to equal the flag of the same screen in the registry, which a test compares.
   */
  readonly requiresAuth: boolean
}

export const ROOT_TABS: readonly RootTab[] = [
  tab('home', '首页', 'home', 'pages/consume/home', false),
  tab('launch', '首映礼', 'premiere', 'pages/launch/conference', false),
  tab('create', '创作', 'create', 'pages/create/create-entry', true),
  tab('message', '消息', 'messages', 'pages/social/messages', true),
  tab('me', '我的', 'profile', 'pages/me/mine-home', true),
]

/**
 * ROOT_TABS calls this while the module loads, which works because function declarations are
 * hoisted. The screen id is the last part of the route: "pages/social/messages" gives "messages".
 */
function tab(
  tabId: RootTabId,
  label: string,
  icon: RootTab['icon'],
  routePath: string,
  requiresAuth: boolean,
): RootTab {
  return { tabId, label, icon, screenId: routePath.slice(routePath.lastIndexOf('/') + 1), routePath, requiresAuth }
}

/**
 * With its leading slash, unlike the routes in the table, because it is returned as it stands.
 */
const HOME_ROUTE = '/pages/consume/home'
export const CREATE_TAB = '/pages/create/create-entry'

/** The route without its leading slash and query. */
export function routePathOf(url: string | null | undefined): string {
  // Only one leading slash goes: "/pages/me/mine-home?tab=works" becomes "pages/me/mine-home", and
  // null becomes "".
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
  // Decoding comes first, so that an escaped slash or question mark is seen by the steps that cut
  // them off.
  const route = routePathOf(decodeOrKeep(url ?? ''))
  // The first two parts, compared whole: "pages/me/settings" gives "pages/me", but "pages/mefoo"
  // stays "pages/mefoo".
  const areaOf = (path: string) => path.split('/').slice(0, 2).join('/')
  // An exact match goes first, which matters when a caller's tabs share an area; the default ones
  // don't.
  const tab =
    tabs.find(({ routePath }) => routePath === route) ??
    tabs.find(({ routePath }) => areaOf(routePath) === areaOf(route))
  return tab ? `/${tab.routePath}` : HOME_ROUTE
}

function beforeQuery(url: string): string {
  return url.split('?', 1)[0] ?? ''
}

/**
 * decodeURIComponent throws on a broken escape such as "%zz"; the raw text may still show the
 * area.
 */
function decodeOrKeep(text: string): string {
  try {
    return decodeURIComponent(text)
  } catch {
    return text
  }
}
