import { parseQuery } from '@/lib/query'
import { isRootTabRoute, routePathOf } from '@/lib/routes/root-tabs'
import { writeLog } from '@/platform/log'
import {
  arrivingEvents,
  leavingEvents,
  livingPages,
  NO_PAGES,
  withOpened,
  withoutPage,
  withoutTop,
  type OpenPages,
} from './open-pages'
import { loadPageCode, type PageCode } from './page-code'
import type { PageEvents } from './page-events'
import type {
  BackCall,
  NavigationCall,
  NavigationInterceptor,
  NavigationOutcome,
  OpenCall,
  OpenPage,
  PageLoader,
  PageMotion,
  PageRecord,
} from './page-types'

const DONE: NavigationOutcome = { ok: true }
const FAILED: NavigationOutcome = { ok: false, reason: 'failed' }
const INTERCEPTED: NavigationOutcome = { ok: false, reason: 'intercepted' }
const CANCELLED: NavigationOutcome = { ok: false, reason: 'cancelled' }

interface PageNavigatorParts {
  readonly events: PageEvents
  readonly findPage: PageLoader
  /**
   * Resolves, and never rejects, when the pages are drawn; their motion goes on after that. A new page hears its `load`
   * on the way.
   */
  draw(pages: OpenPages, motion: PageMotion): Promise<void>
  /** The history entry of a page that is opened with nothing below it. */
  rootEntryNumber(): number
}

/** The open pages, and the calls that change them. It knows no browser. */
export function createPageNavigator({ events, findPage, draw, rootEntryNumber }: PageNavigatorParts) {
  const interceptors = new Set<NavigationInterceptor>()
  const loading = new Set<PageCode>()
  /** What was last asked for in place of a page, by that page's id. */
  const successors = new Map<number, PageCode>()
  let pages = NO_PAGES
  let lastId = 0
  let lastTurn: Promise<unknown> = Promise.resolve()
  let lastNavigate: { url: string; outcome: Promise<NavigationOutcome> } | undefined

  /** Interceptors are asked before the call waits for its turn, so they may start another navigation. */
  async function run(call: NavigationCall, entryNumber?: number): Promise<NavigationOutcome> {
    try {
      const passed = askInterceptors(call)
      if (!passed) return INTERCEPTED
      return await (passed.kind === 'back' ? back(passed) : open(passed, entryNumber))
    } catch (error) {
      writeLog({ level: 'error', source: 'platform/page-host', message: '[page-host] a navigation failed', error })
      return FAILED
    }
  }

  function askInterceptors(call: NavigationCall): NavigationCall | undefined {
    let passed = call
    for (const intercept of Array.from(interceptors)) {
      const verdict = intercept(passed)
      if (verdict === 'refuse') return undefined
      if (verdict !== 'pass' && passed.kind !== 'back') passed = { ...passed, url: verdict.url }
    }
    return passed
  }

  /** Opens a page without asking the interceptors. */
  async function open(call: OpenCall, entryNumber?: number): Promise<NavigationOutcome> {
    const route = routePathOf(call.url)
    const load = findPage(route)
    const isAllowed = call.kind === 'relaunch' || isRootTabRoute(route) === (call.kind === 'switchTab')
    if (!load || !isAllowed) return FAILED
    if (call.kind === 'relaunch' || call.kind === 'switchTab') giveUpLoading()
    // The second tap of a quick double tap joins the first.
    if (call.kind === 'navigate' && lastNavigate?.url === call.url) return lastNavigate.outcome

    const code = loadPageCode(load)
    if (call.kind === 'redirect') return replace(call, code)
    loading.add(code)
    const outcome = inTurn(() => openLoaded(call, code, entryNumber))
    if (call.kind === 'navigate') joinUntilSettled(call.url, outcome)
    return outcome
  }

  async function openLoaded(call: OpenCall, code: PageCode, entryNumber?: number): Promise<NavigationOutcome> {
    const component = await code.component
    loading.delete(code)
    if (code.isGivenUp()) return CANCELLED
    if (!component) return FAILED
    const page = keptTab(call) ?? createPage(call, component)
    page.entryNumber = entryNumber ?? nextEntryNumber(call)
    await change(withOpened(pages, call, page), call.kind === 'navigate' && !call.isDrawn ? page.motion : 'none')
    return DONE
  }

  /**
   * Its place is that of a page, not the top: whoever goes on from there meanwhile isn't held up, and finds the new page on
   * their way back.
   */
  async function replace(call: OpenCall, code: PageCode): Promise<NavigationOutcome> {
    const inPlaceOf = call.inPlaceOf ?? pages.stack.at(-1)
    if (!inPlaceOf) return FAILED
    successors.set(inPlaceOf.id, code)
    const component = await code.component
    return inTurn(async () => {
      if (successors.get(inPlaceOf.id) !== code) return CANCELLED
      successors.delete(inPlaceOf.id)
      const old = pages.stack.find(({ id }) => id === inPlaceOf.id)
      if (!old) return CANCELLED
      if (!component) return FAILED
      const page = createPage(call, component)
      page.entryNumber = old.entryNumber
      await change(withOpened(pages, { ...call, inPlaceOf }, page), 'none')
      return DONE
    })
  }

  async function back({ count, origin, isDrawn }: BackCall): Promise<NavigationOutcome> {
    if (origin === 'user') giveUpLoading()
    return inTurn(async () => {
      const top = pages.stack.at(-1)
      if (top && events.wantsToStay(top, origin)) return INTERCEPTED
      if (pages.stack.length < 2) return FAILED
      await change(withoutTop(pages, count), isDrawn || !top ? 'none' : top.motion)
      return DONE
    })
  }

  /** Closes a page that others cover, which nobody sees. Fails for the one on top, and for the last one below. */
  function closeBelow({ id }: PageRecord): Promise<NavigationOutcome> {
    return inTurn(async () => {
      const place = pages.stack.findIndex((page) => page.id === id)
      if (place === 0 || place === pages.stack.length - 1) return FAILED
      if (place > 0) await change(withoutPage(pages, place), 'none')
      return DONE
    })
  }

  /** Calls change the pages one after another, in the order in which they were made. */
  function inTurn(action: () => Promise<NavigationOutcome>): Promise<NavigationOutcome> {
    const outcome = lastTurn.then(action)
    lastTurn = outcome.catch(() => undefined)
    lastNavigate = undefined
    return outcome
  }

  function joinUntilSettled(url: string, outcome: Promise<NavigationOutcome>): void {
    const navigate = { url, outcome }
    lastNavigate = navigate
    void outcome.then(() => {
      if (lastNavigate === navigate) lastNavigate = undefined
    })
  }

  function giveUpLoading(): void {
    for (const code of loading) code.giveUp()
    lastNavigate = undefined
  }

  function keptTab({ kind, url }: OpenCall): OpenPage | undefined {
    if (kind !== 'switchTab') return undefined
    return livingPages(pages).find((page) => page.isTabRoot && page.route === routePathOf(url))
  }

  function createPage({ kind, url, motion }: OpenCall, component: OpenPage['component']): OpenPage {
    const route = routePathOf(url)
    const query = (kind !== 'switchTab' && /\?(.*)/.exec(url)?.[1]) || ''
    lastId += 1
    return {
      id: lastId,
      route,
      fullPath: query ? `${route}?${query}` : route,
      options: parseQuery(query),
      isTabRoot: isRootTabRoute(route),
      component,
      motion,
      entryNumber: 0,
    }
  }

  function nextEntryNumber({ kind }: OpenCall): number {
    const top = pages.stack.at(-1)
    if (!top || kind === 'relaunch' || kind === 'switchTab') return rootEntryNumber()
    return top.entryNumber + 1
  }

  /** The only place where pages come and go: all they are told follows from the difference. */
  async function change(next: OpenPages, motion: PageMotion = 'usual'): Promise<void> {
    const before = pages
    pages = next
    for (const { name, page } of leavingEvents(before, next)) events.emit(name, page)
    await draw(next, motion)
    for (const { name, page } of arrivingEvents(before, next, events.isReady)) events.emit(name, page)
  }

  return {
    run,
    open,
    closeBelow,
    giveUpLoading,
    stack: (): readonly OpenPage[] => pages.stack,
    isLoading: (): boolean =>
      [...loading].some((code) => !code.isGivenUp()) || successors.has(pages.stack.at(-1)?.id ?? 0),
    addInterceptor(interceptor: NavigationInterceptor): () => void {
      interceptors.add(interceptor)
      return () => void interceptors.delete(interceptor)
    },
  }
}
