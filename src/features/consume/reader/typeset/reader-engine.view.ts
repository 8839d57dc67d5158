/*
 * Runs the text window: lays out the chapter of the latest ticket, turns its pages and tells the
 * other side where the reader is. `update` compares tickets and either lays out anew through
 * `apply` or only reacts to the flags. The place is held in `anchor`, a character offset that
 * outlives any layout; turns, scrolling and followed speech set it to the first visible character.
 * Gestures, speech marks and layout events share the same flow and turner, and progress is sent
 * only at rest. `destroy` ends the listeners and removes the window.
 */
import { attachScrollBoundary } from '@/components/scroll/boundary.view'
import type { ViewContext } from '@/platform/view-link'
import type { ReaderSpeechMark, TurnDirection } from '../reader-text-records'
import { createElement, setChapter } from './chapter-sheet.view'
import { attachPageGestures } from './page-gestures.view'
import { createPageTurner } from './page-turner.view'
import type { ReaderLayoutTicket, ReaderViewCalls } from './reader-view-records'
import { createRenderCheck } from './render-check.view'
import { createSpeechMarks } from './speech-marks.view'
import { createTextFlow } from './text-flow.view'
import { watchSelection } from './text-selection.view'
import { changesOf } from './ticket-changes'
import { onLayoutCause, onOtherWords, onScrollRest } from './window-events.view'

export type ReaderEngine = ReturnType<typeof createReaderEngine>

/** Sets chapters in the host element, keeps the reader's place in them and turns their pages. */
export function createReaderEngine(host: HTMLElement, send: ViewContext<ReaderViewCalls>['call']) {
  const textWindow = createTextWindow()
  host.append(textWindow)
  const life = new AbortController()
  const stillness = matchMedia('(prefers-reduced-motion: reduce)')
  const flow = createTextFlow(textWindow)
  const turner = createPageTurner(flow, { isStill: () => stillness.matches, onRest: report })

  let ticket: ReaderLayoutTicket | undefined
  /** Where the reader has turned to, when that is another chapter and still to come. */
  let pendingTurn: TurnDirection | undefined
  /** Stays in view when the text is laid out anew. Only the reader moves it: a change that is taken back changes nothing. */
  let anchor = 0
  /** The anchor is where the text was opened, which may be in the middle of a page. Another window then shows it as before. */
  let isJustOpened = false
  // The scroll place that the engine last set or noted. Only a different `scrollTop` counts as the
  // reader's scrolling, so the engine's own moves are not reported as such.
  let restedAt = 0

  const rendered = createRenderCheck({
    revision: () => ticket?.bodyRenderRevision ?? 0,
    isBodyVisible: () => isAtRest() && ticket?.blocked === false && !ticket.loading && flow.sheet().hasBody(),
    confirm: (revision) => send('bodyRendered', revision),
  })
  // The callback uses `speech`, which is declared further down, so it must not run before the
  // engine is built.
  const selection = watchSelection(textWindow, life.signal, (isActive) => {
    send('selection', isActive)
    speech.draw()
  })
  const hasScrolled = (): boolean => textWindow.scrollTop !== restedAt
  const isScrolling = onScrollRest(textWindow, life.signal, hasScrolled, noteScroll)
  const gestures = attachPageGestures(textWindow, life.signal, {
    isBlocked: () => ticket?.blocked ?? true,
    // A touch that stops the scrolling text is no tap.
    isMoving: () => turner.isMoving() || isScrolling(),
    isPaged: flow.isPaged,
    begin: () => (pendingTurn = undefined),
    drag: turner.drag,
    settle: () => turner.settle(),
    turn,
    toggle: () => send('toggle', null),
  })
  const speech = createSpeechMarks(flow, {
    chapterKey: () => ticket?.key,
    isSelecting: selection.isActive,
    isBusy: () => gestures.isActive() || turner.isMoving(),
  })
  const detachBoundary = attachScrollBoundary(textWindow)
  stillness.addEventListener('change', interrupt, { signal: life.signal })
  onLayoutCause(textWindow, life.signal, (isCertain) => {
    // An uncertain cause leads to a new layout only if the flow finds its own outdated.
    if (!ticket || !(isCertain || flow.isOutdated())) return
    flow.setStyle(ticket)
    place()
    report()
  })
  const watchWords = onOtherWords(life.signal, takeOtherWords)

  function isAtRest(): boolean {
    return flow.hasSize() && !turner.isMoving() && !gestures.isHorizontal()
  }

  function update(next: ReaderLayoutTicket): void {
    const previous = ticket
    const changes = changesOf(previous, next)
    ticket = next
    textWindow.classList.toggle('is-blocked', next.blocked)
    if (changes.text || changes.place || changes.style) return apply(next, changes, previous?.key)
    // The loading ended without a new text or place, so the awaited chapter didn't come. A turn
    // kept from then would make some later chapter slide in.
    if (previous?.loading && !next.loading) pendingTurn = undefined
    if (next.blocked && !previous?.blocked) interrupt()
    rendered.check()
  }

  function apply(next: ReaderLayoutTicket, changes: ReturnType<typeof changesOf>, previousKey?: string): void {
    const isNextChapter = previousKey !== next.key && flow.isPaged() && next.mode === 'paged'
    // A slide needs another chapter, paged both before and after, and a turn that was waiting for
    // it.
    const direction = isNextChapter ? pendingTurn : undefined
    // Read before the style and the sheet change, because afterwards the flow answers for the new
    // chapter.
    const old = { element: flow.sheet().element, place: flow.restingPlace() }
    pendingTurn = undefined
    const isOpening = changes.text || changes.place
    // With only the style changing, the first visible character becomes the anchor. It has to be
    // found in the old layout, so this comes before `setStyle`.
    if (isJustOpened && !isOpening && flow.hasSize()) stayHere()
    flow.setStyle(next)
    if (changes.text) {
      const sheet = setChapter(next.title, next.paragraphs)
      flow.setSheet(sheet)
      watchWords(sheet.typeset)
      // The old sheet stays beside the new one for the slide, and the turner removes it when the
      // movement ends.
      if (direction) textWindow.append(sheet.element)
      else textWindow.replaceChildren(sheet.element)
    }
    if (isOpening) anchor = flow.offsetAt(next.ratio)
    isJustOpened = isOpening
    place()
    // The slide starts after `place`, which brings the turner to rest and would end it. Its report
    // comes through `onRest`.
    if (direction) turner.slideIn(direction, old)
    else report()
  }

  function stayHere(): void {
    anchor = flow.firstVisible()
    isJustOpened = false
  }

  /** The text comes to rest with the anchor in view. */
  function place(): void {
    gestures.drop()
    showAnchor()
  }

  function showAnchor(): void {
    flow.goTo(anchor)
    // Comes before the turner rests, so that the sheet is put where the flow ends up after
    // following the speech.
    if (speech.follow()) stayHere()
    turner.rest()
    restedAt = textWindow.scrollTop
    speech.draw()
  }

  /** A browser that translates the page may go on with it for long. Words that come before the anchor push it away. */
  function takeOtherWords(): void {
    // Going to the anchor now would pull scrolled text from under the finger. A page is moved
    // apart from the flow's place, so it needn't wait.
    const isUnderFinger = !flow.isPaged() && (gestures.isActive() || isScrolling())
    if (!flow.hasSize() || isUnderFinger) return
    if (isAtRest()) showAnchor()
    // The page that moves comes to rest there.
    else flow.goTo(anchor)
    report()
  }

  function interrupt(): void {
    gestures.drop()
    turner.rest()
    report()
  }

  function turn(direction: TurnDirection): void {
    send('manualTurn', null)
    if (turner.isMoving() || !ticket) return
    const { canPrev, canNext } = ticket
    // Pages count from 0: on page 4 of 5 a turn forward gives 5, which is no page here, and the
    // boundary is sent instead.
    const page = flow.page() + direction
    if (page >= 0 && page < flow.pages()) {
      // The flow takes the new page first, since the anchor and the place to settle at are both
      // read from it.
      flow.setPage(page)
      stayHere()
      return turner.settle()
    }
    turner.settle(() => {
      // Set before the boundary is sent, so it is there whenever the next chapter arrives. Without
      // a neighbour the boundary is still sent, but no slide is prepared.
      if (direction < 0 ? canPrev : canNext) pendingTurn = direction
      send('boundary', direction)
    })
  }

  function noteScroll(): void {
    if (!flow.hasSize() || !hasScrolled()) return
    restedAt = textWindow.scrollTop
    stayHere()
    report()
  }

  // Sends nothing during a movement or a sideways drag, when the page lies between two places.
  function report(): void {
    if (!ticket || !isAtRest()) return
    send('progress', flow.position(ticket.key, anchor))
    rendered.check()
  }

  return {
    update,
    updateSpeech(next: ReaderSpeechMark | null): void {
      speech.set(next)
      if (speech.follow()) {
        // The anchor moves first, because `interrupt` reports it.
        stayHere()
        interrupt()
      }
      speech.draw()
    },
    captureListeningPosition(requestId: number): void {
      if (requestId === 0 || !ticket || flow.sheet().length === 0 || !flow.hasSize()) return
      // Asks for the position without the anchor, unlike the progress report.
      send('listeningPosition', { ...flow.position(ticket.key), requestId })
    },
    destroy(): void {
      life.abort()
      // The boundary is not tied to the signal, so it has to be detached by itself.
      detachBoundary?.()
      textWindow.remove()
    },
  }
}

function createTextWindow(): HTMLElement {
  const textWindow = createElement('div', 'reader-text-window')
  // Makes the window focusable, so that key presses can reach its listener.
  textWindow.tabIndex = 0
  textWindow.setAttribute('role', 'region')
  textWindow.ariaLabel = '故事正文'
  return textWindow
}
