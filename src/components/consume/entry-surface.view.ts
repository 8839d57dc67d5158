/*
 * Follows one entry token at a time: while it is set, the page's layers are transparent and the
 * surface element with that token in its id is measured on every animation frame. Changed layouts
 * go out through receiveLayout, and a picture is reported through reportPaint, on a frame event
 * from the surface or when painted turns true. A new token first undoes what the last one set up,
 * so token has to arrive before painted.
 */
import type { ViewContext, ViewModule } from '@/platform/view-link'

/**
 * Counts from the token's arrival, and only until the surface is first found.
 */
const ELEMENT_LIMIT_MS = 1600
const FRAME_EVENT = 'lumo-episode-entry-frame'
const CARD_SELECTOR = '.episode-card--native-entry'
const ROOT_MARK = 'data-lumo-native-entry'

/** Where the native video must be laid out, in whole pixels. */
export interface EntryLayout {
  readonly left: number
  readonly top: number
  readonly width: number
  readonly height: number
  readonly viewport: number
}

export interface EntryPaint {
  readonly timeOriginMs: number
  readonly receivedAtMs: number
  readonly receivedAtUnixMs: number
  readonly nowMs: number
  readonly unixMs: number
}

export interface EntrySurfaceWatched {
  token: string | null
  painted: boolean
}

export interface EntrySurfaceCalls {
  receiveLayout: EntryLayout
  reportPaint: EntryPaint
}

export const entrySurfaceId = (token: string): string => `lumo-episode-entry-surface-${token}`

/** Makes the page transparent above a native video, says where that video belongs, and when its picture was seen. */
export function entryBridge({ call, page }: ViewContext<EntrySurfaceCalls>): ViewModule<EntrySurfaceWatched> {
  let stopCurrent: () => void = () => {}
  let schedulePaint: () => void = () => {}

  function follow(token: string): void {
    const root = document.documentElement
    const receipt = {
      timeOriginMs: performance.timeOrigin,
      receivedAtMs: performance.now(),
      receivedAtUnixMs: Date.now(),
    }
    const listening = new AbortController()
    const style = createTransparency(token)
    let surface: HTMLElement | null = null
    let card: HTMLElement | null = null
    let lastLayout: EntryLayout | undefined
    let animation = 0
    let isPaintScheduled = false

    const findSurface = (): HTMLElement | null => page.find(entrySurfaceId(token))

    root.setAttribute(ROOT_MARK, token)
    document.head.append(style)
    document.addEventListener(FRAME_EVENT, takeFrame, { signal: listening.signal })
    animation = requestAnimationFrame(layOut)

    function takeFrame({ target }: Event): void {
      // Frame events can come from anywhere in the document, so other surfaces are passed over by
      // id.
      if (!(target instanceof HTMLElement) || target.id !== entrySurfaceId(token)) return
      card = target.closest(CARD_SELECTOR)
      reportPaintSoon()
    }

    function layOut(): void {
      const found = findSurface()
      // Once found, the element must stay the very same one: a replacement with the same id ends
      // the following just as a removal does.
      const isLost = surface !== null && found !== surface
      const isLate = !found && performance.now() - receipt.receivedAtMs > ELEMENT_LIMIT_MS
      if (isLost || isLate) return stop()
      if (found) {
        surface = found
        card = found.closest(CARD_SELECTOR)
        tellLayout(found)
      }
      animation = requestAnimationFrame(layOut)
    }

    function tellLayout(element: HTMLElement): void {
      const layout = readLayout(element)
      // An element without a size is kept back, and so is a layout that rounds to the last one
      // sent: a left of 10.2 moving to 10.4 stays 10.
      if (layout.width <= 0 || layout.height <= 0 || isSameLayout(layout, lastLayout)) return
      lastLayout = layout
      call('receiveLayout', layout)
    }

    /** Two frames later the picture is on the screen. */
    function reportPaintSoon(): void {
      // The flag is never cleared, so a token gives one report at most, whichever trigger comes
      // first.
      if (isPaintScheduled) return
      isPaintScheduled = true
      requestAnimationFrame(() =>
        requestAnimationFrame(() => {
          // Two frames are long enough for the token to change or the surface to go, and then
          // there is nothing to report.
          if (listening.signal.aborted || !findSurface()) return
          call('reportPaint', { ...receipt, nowMs: performance.now(), unixMs: Date.now() })
        }),
      )
    }

    function stop(): void {
      cancelAnimationFrame(animation)
      listening.abort()
      // Mark and card attribute go only if they still carry this token, so that another token's
      // are left alone.
      if (root.getAttribute(ROOT_MARK) === token) root.removeAttribute(ROOT_MARK)
      if (card?.dataset.episodeEntryPainted === token) delete card.dataset.episodeEntryPainted
      style.remove()
    }

    stopCurrent = stop
    schedulePaint = reportPaintSoon
  }

  const handlers: { [Name in keyof EntrySurfaceWatched]: (next: EntrySurfaceWatched[Name]) => void } = {
    token(next) {
      stopCurrent()
      stopCurrent = () => {}
      schedulePaint = () => {}
      if (next) follow(next)
    },
    painted(isPainted) {
      if (isPainted) schedulePaint()
    },
  }
  return { change: (name, next) => handlers[name](next), destroy: () => stopCurrent() }
}

function createTransparency(token: string): HTMLStyleElement {
  const style = document.createElement('style')
  const root = `html[${ROOT_MARK}='${CSS.escape(token)}']`
  const layers = ['', 'body', '#app', '.screen', '.app-frame', '.page-stack', '.page', '.app-page-shell']
  // The empty layer becomes the root element itself once its trailing space is trimmed.
  const selectors = [...layers, '.app-page-shell__body'].map((layer) => `${root} ${layer}`.trim())
  style.textContent = `${selectors.join(', ')} { background: transparent !important }`
  return style
}

function readLayout(element: HTMLElement): EntryLayout {
  const { left, top, width, height } = element.getBoundingClientRect()
  return {
    left: Math.round(left),
    top: Math.round(top),
    width: Math.round(width),
    height: Math.round(height),
    viewport: window.innerWidth,
  }
}

function isSameLayout(one: EntryLayout, other: EntryLayout | undefined): boolean {
  return other !== undefined && Object.entries(one).every(([key, value]) => other[key as keyof EntryLayout] === value)
}
