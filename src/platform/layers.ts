import { nextTick, onScopeDispose, readonly, ref, shallowReactive, watch, type Ref } from 'vue'
import { isWordKey } from '@/lib/input-event'
import { trapFocus } from './focus-trap'
import { lastControl } from './last-control'
import { tellSurfaceChange } from './messages/toast-place'
import { topPage, tryUsePage, type PageRecord } from './page-host'
import { pageEvents } from './page-host/host'
import { createTapGuard } from './tap-guard'

/** Up to here the numbers are a page's own, for what stands out on it. */
const HIGHEST_ON_PAGE = 10

export interface LayerOptions {
  /** One step back, by the phone's button, a swipe, the browser or Escape. */
  back(): void
  /** False for what can't be closed: the way back then leads on to the page, which may be left. */
  keepsPage?(): boolean
  /** Holds the focus. */
  panel?(): HTMLElement | null
  /** Gets the focus first; the panel itself when nothing is said. */
  first?(panel: HTMLElement): HTMLElement | null
  /** For what is drawn before it is shown. */
  isShown?(): boolean
  /** Nothing of the page is seen below it. */
  readonly hidesPage?: boolean
}

interface OpenLayer extends LayerOptions {
  readonly page: PageRecord | undefined
  readonly number: number
  focusBefore: HTMLElement | undefined
}

/** Of all pages, in order of opening. */
const openLayers = shallowReactive<OpenLayer[]>([])
let lastNumber = HIGHEST_ON_PAGE

/**
 * Something that lies over the page. While it is shown it stands above all older layers, which can't be reached meanwhile,
 * and a way back leads to it first. The result is the z-index of its outermost element. Draw it beside older layers: one that
 * stands in another can't rise above what that one lies under.
 */
export function useLayer(options: LayerOptions): Readonly<Ref<number>> {
  const page = tryUsePage()
  const number = ref(0)
  let close: (() => void) | undefined

  function follow(isOpen: boolean): void {
    close?.()
    close = undefined
    if (!isOpen) return
    number.value = lastNumber += 1
    close = openLayer({ ...options, page, number: number.value, focusBefore: lastControl() ?? controlBelow() })
  }

  watch(() => options.isShown?.() ?? true, follow, { immediate: true })
  onScopeDispose(() => follow(false))
  return readonly(number)
}

/** Whether something lies over the page that is seen. */
export const isLayerOpen = (): boolean => openLayers.some(isOnShownPage)

/** Whether something lies over this page, or over all of them. */
export const isPageCovered = (page: PageRecord): boolean =>
  openLayers.some((layer) => !layer.page || layer.page === page)

/** For a setup whose page plays something: tells when a layer hides all of the page, and when it is seen again. */
export function onPageHidden(tell: (isHidden: boolean) => void): void {
  const page = tryUsePage()
  watch(() => openLayers.some((layer) => layer.hidesPage && layer.page === page), tell)
}

/** Whether a newer layer lies over the one with this z-index. */
export function hasLayerAbove(zIndex: number): boolean {
  const own = openLayers.find(({ number }) => number === zIndex)
  return own !== undefined && openLayers.some(({ page, number }) => page === own.page && number > zIndex)
}

/** What a way back does to the newest layer, for code that has caught the way back itself. */
export const stepBack = (): void => topLayer()?.back()

function openLayer(layer: OpenLayer): () => void {
  const onKeydown = (event: KeyboardEvent): void => {
    // A field may have used the key already, or needs it for a word that is still being put together.
    if (event.defaultPrevented || isWordKey(event) || topLayer() !== layer) return
    if (event.key === 'Escape') {
      event.preventDefault()
      layer.back()
    }
    trapFocus(event, panelOf(layer))
  }
  document.addEventListener('keydown', onKeydown)
  const stopListening =
    layer.page &&
    pageEvents.onBack(layer.page, (origin) => {
      // The app's own code closes the page together with all layers over it.
      if (origin === 'code' || layer.keepsPage?.() === false) return false
      layer.back()
      return true
    })
  const guard = createTapGuard()
  openLayers.push(layer)
  tellSurfaceChange()
  void nextTick(() => openLayers.includes(layer) && takeFocus(layer))
  return () => {
    document.removeEventListener('keydown', onKeydown)
    stopListening?.()
    giveFocusBack(layer)
    guard.leave(panelOf(layer))
    tellSurfaceChange()
  }
}

const isOnShownPage = ({ page }: OpenLayer): boolean => !page || page === topPage()
const panelOf = (layer: OpenLayer): HTMLElement | null => layer.panel?.() ?? null

function topLayer(): OpenLayer | undefined {
  const isReachable = (layer: OpenLayer): boolean => isOnShownPage(layer) && !panelOf(layer)?.closest('[inert]')
  return openLayers.filter(isReachable).at(-1)
}

/** By which control the layers were opened that are there, for one that comes back after its own control has gone. */
const controlBelow = (): HTMLElement | undefined =>
  openLayers.filter((layer) => isOnShownPage(layer) && layer.focusBefore?.isConnected).at(-1)?.focusBefore

function takeFocus(layer: OpenLayer): void {
  const panel = panelOf(layer)
  coverOlderLayers()
  // What still rises is out of sight, and the browser would move the page to show it.
  if (panel && topLayer() === layer) (layer.first?.(panel) ?? panel).focus({ preventScroll: true })
}

function giveFocusBack(layer: OpenLayer): void {
  const panel = panelOf(layer)
  const focused = document.activeElement
  const wasOnTop = topLayer() === layer
  const hadFocus = !focused || focused === document.body || panel?.contains(focused)
  openLayers.splice(openLayers.indexOf(layer), 1)
  coverOlderLayers()
  // What was opened from here leads to where this one was opened from.
  for (const other of openLayers)
    if (other.focusBefore && panel?.contains(other.focusBefore)) other.focusBefore = layer.focusBefore
  if (!wasOnTop || !hadFocus) return
  const below = topLayer()
  const isFocused = focusOn(layer.focusBefore)
  if (!isFocused && below) focusOn(panelOf(below))
}

function focusOn(element: HTMLElement | null | undefined): boolean {
  // What was used last may lie below: a finger that rests opens menus, too.
  if (!element?.closest('[aria-hidden=true]')) element?.focus({ preventScroll: true })
  return element === document.activeElement
}

/** Nobody gets below the newest layer of a page, not even with a screen reader. */
function coverOlderLayers(): void {
  const newest = new Map<PageRecord | undefined, HTMLElement>()
  for (const layer of [...openLayers].reverse()) {
    const panel = panelOf(layer)
    const above = newest.get(layer.page)
    panel?.toggleAttribute('inert', above !== undefined && !panel.contains(above))
    if (panel && !above) newest.set(layer.page, panel)
  }
  drawing.disconnect()
  for (const element of unread.splice(0)) element.removeAttribute('aria-hidden')
  newest.forEach(hideBeside)
}

/** What screen readers pass over because it lies below a layer. To make it inert would restyle the whole page. */
const unread: Element[] = []
/** The page may draw more of it. */
const drawing = new MutationObserver(coverOlderLayers)

/** On each level up to the page. What stays in reach beside a layer says `aria-hidden="false"`. */
function hideBeside(element: Element): void {
  const around = element.parentElement
  if (!around?.closest('.page')) return
  drawing.observe(around, { childList: true })
  for (const other of around.children) {
    if (other === element || other.hasAttribute('aria-hidden')) continue
    other.setAttribute('aria-hidden', 'true')
    unread.push(other)
  }
  hideBeside(around)
}
