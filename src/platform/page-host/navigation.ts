import { encodeQuery, parseQuery, withQuery, type QueryRecord } from '@/lib/query'
import { preloadPageCode, pageEvents, pageNavigator, returnInHistory, updateAddress } from './host'
import type {
  NavigationCall,
  NavigationInterceptor,
  NavigationOutcome,
  PageHooks,
  PageMotion,
  PageRecord,
} from './page-types'

// Paths begin with a slash. Every call resolves once the page is ready, or tells why there is none; none rejects.

/** Opens a page on top. Tab pages are refused: use `switchTab` or `relaunchPage`. */
export function openPage(path: string, query: QueryRecord = {}, motion?: PageMotion): Promise<NavigationOutcome> {
  return pageNavigator.run({ kind: 'navigate', url: withQuery(path, query), motion })
}

/**
 * Opens a page in place of the one that calls it, also when others cover that one by now. Code without a page of its own
 * asks for the `topPage` at the tap.
 */
export function redirectPage(
  inPlaceOf: PageRecord | undefined,
  path: string,
  query: QueryRecord = {},
): Promise<NavigationOutcome> {
  return pageNavigator.run({ kind: 'redirect', url: withQuery(path, query), inPlaceOf })
}

/** Closes every page and opens one. */
export function relaunchPage(path: string, query: QueryRecord = {}): Promise<NavigationOutcome> {
  return pageNavigator.run({ kind: 'relaunch', url: withQuery(path, query) })
}

/** Brings one of the five tab pages to the front, as it was left. It takes no query. */
export function switchTab(path: string): Promise<NavigationOutcome> {
  return pageNavigator.run({ kind: 'switchTab', url: path })
}

/** Has a page's code ready when the viewer will probably open it next. */
export function expectPage(path: string): void {
  // A failure doesn't matter: opening the page loads its code again.
  preloadPageCode(path.slice(1)).catch(() => undefined)
}

/** As if the phone's button had been pressed: what lies on top closes first. */
export function pressBack(): Promise<NavigationOutcome> {
  return pageNavigator.run({ kind: 'back', count: 1, origin: 'user' })
}

export function goBack(count = 1): Promise<NavigationOutcome> {
  return pageNavigator.run({ kind: 'back', count, origin: 'code' })
}

/** For pages that may have nothing below them, because a link has opened them: `lead` opens another then. */
export async function goBackOr(lead: () => Promise<NavigationOutcome>): Promise<NavigationOutcome> {
  // Whoever leaves the page waits no longer for what they have opened from it.
  pageNavigator.giveUpLoading()
  const outcome = await goBack()
  if (outcome.ok || outcome.reason !== 'failed') return outcome
  return (await returnInHistory()) ?? lead()
}

/** The same, where one page leads to this one: it takes this one's place, so that the way back never goes in a circle. */
export function goUp(parentPath: string, query?: QueryRecord): Promise<NavigationOutcome> {
  const page = topPage()
  return goBackOr(() => redirectPage(page, parentPath, query))
}

export const goBackOrSwitchTab = (tabPath: string): Promise<NavigationOutcome> => goBackOr(() => switchTab(tabPath))

/** Makes a call again that an interceptor has refused. It passes all of them again. */
export function repeatNavigation(call: NavigationCall): Promise<NavigationOutcome> {
  return pageNavigator.run(call)
}

/** The open pages, the top one last. */
export function pageStack(): readonly PageRecord[] {
  return pageNavigator.stack()
}

export function topPage(): PageRecord | undefined {
  return pageNavigator.stack().at(-1)
}

/** Somebody has asked for another page, whose code is still on its way. */
export const isPageComing = (): boolean => pageNavigator.isLoading()

/** Whether the page has been told that it stands. A late listener has missed the event. */
export function isPageReady(page: PageRecord): boolean {
  return pageEvents.isReady(page)
}

/** Whether the page is on top of an app that is in front. What depends on it is computed anew when that changes. */
export function isPageShown(page: PageRecord): boolean {
  return pageEvents.isShown(page)
}

/** Changes the top page's query in its record and in the address. No lifecycle event follows. */
export function replacePageQuery(query: QueryRecord): void {
  const top = pageNavigator.stack().at(-1)
  if (!top) return
  top.fullPath = withQuery(top.route, query)
  top.options = parseQuery(encodeQuery(query))
  updateAddress()
}

/** Runs for every page, in order of registration and before the page's own listeners. Gives the remover. */
export function addPageHooks(hooks: PageHooks): () => void {
  return pageEvents.addHooks(hooks)
}

/** Asked before every call, in order of installation. Gives the remover. */
export function addNavigationInterceptor(interceptor: NavigationInterceptor): () => void {
  return pageNavigator.addInterceptor(interceptor)
}
