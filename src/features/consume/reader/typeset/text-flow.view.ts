import { readSize, setChapter, type ChapterSheet, type Place } from './chapter-sheet.view'
import type { ReaderPosition } from '../reader-text-records'
import type { ReaderLayoutTicket } from './reader-view-records'

/** Between two pages. */
const PAGE_GAP_PX = 36
/** So that a line's last character is never a hair too wide. */
const ROUNDING_PX = 0.1

interface Geometry {
  width: number
  height: number
  /** Also changes with the app's text size. */
  advance: number
}

/** Breaks a chapter into pages, or lets it scroll, and finds the way between its characters and their places. */
export function createTextFlow(textWindow: HTMLElement) {
  let sheet = setChapter('', [])
  let laidOut: Geometry | undefined
  let isPaged = false
  let page = 0

  const stride = (): number => (laidOut?.width ?? 0) + PAGE_GAP_PX
  const hasSize = (): boolean => textWindow.clientWidth > 0 && textWindow.clientHeight > 0

  /** How far it is from one character to the next. */
  function readAdvance(): number {
    const { fontSize, letterSpacing } = getComputedStyle(textWindow)
    return Number.parseFloat(fontSize) + Number.parseFloat(letterSpacing)
  }

  /** Lines break anew with the width and the font; pages also with the height. */
  function isOutdated(): boolean {
    if (!hasSize()) return false
    const { width, height } = readSize(textWindow)
    return width !== laidOut?.width || readAdvance() !== laidOut.advance || (isPaged && height !== laidOut.height)
  }

  /**
   * Lines hold a whole number of characters, and what is left of the width goes to both sides: justified, the characters
   * of most lines then stand exactly below each other. Comes before a new sheet, or its text would be laid out twice. On a
   * page that is covered the window has no size, and everything waits until it has.
   */
  function setStyle({ mode, fontSize, lineHeight }: ReaderLayoutTicket): void {
    const size = hasSize() ? readSize(textWindow) : undefined
    isPaged = mode === 'paged'
    Object.assign(textWindow.dataset, { mode, fontSize, lineHeight })
    laidOut = size && { ...size, advance: readAdvance() }
    if (!laidOut) return
    const side = Math.max(0, (laidOut.width % laidOut.advance) / 2 - ROUNDING_PX)
    textWindow.style.setProperty('--reader-side', `${side}px`)
  }

  function goTo(offset: number): void {
    if (!laidOut) return
    page = isPaged ? pageOf(offset) : 0
    textWindow.scrollTop = isPaged ? 0 : (sheet.placeOf(offset)?.top ?? 0)
  }

  /** Half a gap to either side belongs to a page: some glyphs stand out a little. */
  const pageAt = ({ left }: Place): number => Math.max(0, Math.floor((left + PAGE_GAP_PX / 2) / stride()))

  function pageOf(offset: number): number {
    const place = sheet.placeOf(offset)
    return place ? pageAt(place) : 0
  }

  /** Counts anew each time: a browser that translates the page makes the text longer, bit by bit. */
  const countPages = (): number => (isPaged ? pageOf(sheet.length - 1) + 1 : 1)

  /** A line of which half has left the window is no longer the first: boxes of narrow lines overlap. */
  function isReached(place: Place): boolean {
    return isPaged ? pageAt(place) >= page : (place.top + place.bottom) / 2 > textWindow.scrollTop
  }

  /** By halves, since measuring every character would take seconds. */
  function firstVisible(): number {
    let [low, high] = [0, Math.max(0, sheet.length - 1)]
    while (low < high) {
      const middle = Math.floor((low + high) / 2)
      const place = sheet.placeOf(middle)
      if (place && isReached(place)) high = middle
      else low = middle + 1
    }
    return low
  }

  /** The ratio tells the reader's own place, which other pages also hold: it must not creep back with each new layout. */
  function position(chapterKey: string, anchor = firstVisible()): ReaderPosition {
    const { length, titleLength } = sheet
    const offset = firstVisible()
    return {
      ratio: length > 1 ? anchor / (length - 1) : 0,
      page: page + 1,
      pages: countPages(),
      chapterKey,
      offset: Math.max(0, offset - titleLength),
    }
  }

  /** Brings a character into view when it isn't. True when the page has changed. */
  function reveal(offset: number): boolean {
    const place = sheet.placeOf(offset)
    if (!place || !hasSize()) return false
    if (isPaged) {
      const previous = page
      page = pageAt(place)
      return page !== previous
    }
    const { scrollTop, clientHeight } = textWindow
    if (place.bottom <= scrollTop || place.bottom > scrollTop + clientHeight) textWindow.scrollTop = place.top
    return false
  }

  return {
    setStyle,
    goTo,
    isOutdated,
    hasSize,
    firstVisible,
    position,
    offsetAt: (ratio: number): number => Math.round(Math.min(1, Math.max(0, ratio)) * Math.max(0, sheet.length - 1)),
    reveal,
    stride,
    isPaged: () => isPaged,
    sheet: () => sheet,
    setSheet: (next: ChapterSheet) => void (sheet = next),
    page: () => page,
    pages: countPages,
    setPage: (next: number) => void (page = next),
    /** Where the sheet lies while the page is in the window. */
    restingPlace: () => (isPaged ? -page * stride() : 0),
  }
}

export type TextFlow = ReturnType<typeof createTextFlow>
