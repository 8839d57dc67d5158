import { nextTick, ref, shallowRef } from 'vue'
import { APP_CONFIGURATION } from '@/lib/routes/app-configuration'
import { findPageStyle } from '@/lib/routes/page-style'
import { isRootTabRoute } from '@/lib/routes/root-tabs'
import { writeLog } from '@/platform/log'
import { setNavigationBarColors } from '@/platform/status-bar'
import { prefersReducedMotion } from '@/platform/system-info'
import { livingPages, NO_PAGES, type OpenPages } from './open-pages'
import { createPageAddress, readAddressEntry, WAY_OUT, type AddressEntry, type PageAddress } from './page-address'
import { pageElement } from './page-element'
import { createPageEvents } from './page-events'
import { finishPageChange, startPageChange } from './page-motion'
import { createPageNavigator } from './page-navigator'
import type { AppHooks, NavigationOutcome, PageLoader, PageMotion, PageRecord } from './page-types'
import { keepVideoPictures } from './still-pictures'
import { removeStartPicture } from '../splash'

const HOME_RETRY_MS = 1000
const ENTRY_AT_LOAD = readAddressEntry(window.history)
/** The browser has loaded a page again that the app had opened. */
export const isReloaded = ENTRY_AT_LOAD !== undefined

/** What `PageStack` draws. */
export const drawnPages = shallowRef<OpenPages>(NO_PAGES)
/** The first navigation has settled: home may be seen, and the address follows the pages. */
export const hasStarted = ref(false)

let findPage: PageLoader = () => undefined
let address: PageAddress | undefined

export const pageEvents = createPageEvents()
pageEvents.addHooks({ show: showTitleAndColors, unload: keepPicture })

export const pageNavigator = createPageNavigator({
  events: pageEvents,
  findPage: (route) => findPage(route),
  draw,
  // After a reload the first page keeps its place in the history, so that the browser's way back still works.
  rootEntryNumber: () => (hasStarted.value ? 0 : Math.max(0, ENTRY_AT_LOAD?.number ?? 0)),
})

export const preloadPageCode = async (route: string): Promise<unknown> => findPage(route)?.()

async function draw(pages: OpenPages, motion: PageMotion): Promise<void> {
  const [before, after] = [drawnPages.value, pages].map(({ stack }) => stack.at(-1))
  const isBetweenTabs = before?.isTabRoot && after?.isTabRoot
  if (isBetweenTabs || !hasStarted.value) finishPageChange()
  else if (before !== after)
    startPageChange({ motion, isBack: livingPages(drawnPages.value).some((page) => page === after) })
  drawnPages.value = pages
  updateAddress()
  try {
    await nextTick()
  } catch (error) {
    writeLog({ level: 'error', source: 'platform/page-host', message: '[page-host] a page failed to draw', error })
  }
}

export function updateAddress(): void {
  if (!hasStarted.value) return
  const entries = pageNavigator.stack().map((page) => ({ number: page.entryNumber, url: `/${page.fullPath}` }))
  void address?.follow(entries)
}

function showTitleAndColors({ route }: PageRecord): void {
  const style = findPageStyle(route)
  document.title = style?.titleText || APP_CONFIGURATION.appname
  if (style) setNavigationBarColors({ foreground: style.titleColor, background: style.backgroundColor })
}

/** Before the page's own listeners end its players. */
function keepPicture(page: PageRecord): void {
  const element = pageElement(page)
  if (element && !prefersReducedMotion()) keepVideoPictures(element)
}

interface HostSetup {
  pages: PageLoader
  hooks: AppHooks
  /** The page that opens first. */
  entryPage?: string
}

/** Tells the app that it was launched, and opens home by itself: past the interceptors, and unseen for now. */
export function startPageHost({ pages, hooks, entryPage = APP_CONFIGURATION.entryPagePath }: HostSetup): void {
  findPage = pages
  address = createPageAddress(window, (entry, isDrawn) => void followUser(entry, isDrawn))
  void openEntryPage(entryPage)
  void hooks.launch?.()
  hooks.show?.()
  document.addEventListener('visibilitychange', () =>
    document.hidden ? leaveForeground(hooks) : enterForeground(hooks),
  )
}

/** The first navigation has settled, or failed: the pages are uncovered, and the address follows them from now on. */
export function finishHostStart(): void {
  removeStartPicture()
  hasStarted.value = true
  updateAddress()
}

async function openEntryPage(route: string): Promise<void> {
  const isEmpty = () => pageNavigator.stack().length === 0
  if (!isEmpty()) return
  await pageNavigator.open({ kind: 'relaunch', url: `/${route}` })
  // Without a connection there is no page to fall back on.
  if (isEmpty()) setTimeout(() => void openEntryPage(route), HOME_RETRY_MS)
}

function leaveForeground(hooks: AppHooks): void {
  const top = pageNavigator.stack().at(-1)
  if (top) pageEvents.emit('hide', top)
  hooks.hide?.()
}

function enterForeground(hooks: AppHooks): void {
  hooks.show?.()
  const top = pageNavigator.stack().at(-1)
  if (top) pageEvents.emit('show', top)
}

/** The user has moved in the browser's history, or has edited the address. */
async function followUser(entry: AddressEntry, isDrawn: boolean): Promise<void> {
  const topNumber = pageNavigator.stack().at(-1)?.entryNumber ?? entry.number
  if (entry.number < topNumber) return followUserBack(entry, isDrawn)
  if (entry.number > topNumber) {
    await pageNavigator.run({ kind: isRootTabRoute(entry.url) ? 'switchTab' : 'navigate', url: entry.url, isDrawn })
  }
  // A move that the app refused is taken back.
  updateAddress()
}

async function followUserBack(entry: AddressEntry, isDrawn: boolean): Promise<void> {
  const count = pageNavigator.stack().filter((page) => page.entryNumber > entry.number).length
  const outcome = await pageNavigator.run({ kind: 'back', count, origin: 'user', isDrawn })
  const hasNothingBelow = !outcome.ok && outcome.reason === 'failed'
  if (hasNothingBelow && entry.number === WAY_OUT) return address?.leaveApp()
  // After a reload only the history knows the pages below.
  if (hasNothingBelow) await pageNavigator.run({ kind: 'relaunch', url: entry.url }, entry.number)
  updateAddress()
}

/**
 * Leads on from a page that the browser has loaded again: only the history knows the page below it. Nothing when there is
 * none. The caller has decided to leave, so the page isn't asked, as it is when the user moves in the history.
 */
export async function returnInHistory(): Promise<NavigationOutcome | undefined> {
  const [page, ...above] = pageNavigator.stack()
  if (!page || page.entryNumber === 0 || above.length > 0) return undefined
  const entry = await address?.findEntry(page.entryNumber - 1)
  if (!entry) return undefined
  const outcome = await pageNavigator.run({ kind: 'relaunch', url: entry.url }, entry.number)
  updateAddress()
  return outcome
}
