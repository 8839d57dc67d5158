import type { ReaderSpeechMark } from '../reader-text-records'
import { createElement, type ChapterSheet, type Place } from './chapter-sheet.view'
import type { TextFlow } from './text-flow.view'

interface SpeechSurroundings {
  chapterKey(): string | undefined
  isSelecting(): boolean
  /** The reader holds or turns a page. */
  isBusy(): boolean
}

/** Marks the sentence that is read aloud, and keeps the spoken place in view. */
export function createSpeechMarks(flow: TextFlow, { chapterKey, isSelecting, isBusy }: SpeechSurroundings) {
  let mark: ReaderSpeechMark | null = null

  const isShown = (): boolean => mark?.key === chapterKey() && !isSelecting()

  return {
    set: (next: ReaderSpeechMark | null) => void (mark = next),

    /** True when that has taken another page. */
    follow(): boolean {
      return mark?.follow === true && isShown() && !isBusy() && flow.reveal(flow.sheet().titleLength + mark.anchor)
    },

    draw: () => drawMark(flow.sheet(), isShown() ? mark : null),
  }
}

/** Marks lie on the sheet and move with it. They are drawn anew only when the text or the sentence changes. */
function drawMark(sheet: ChapterSheet, mark: ReaderSpeechMark | null): void {
  if (!mark && !sheet.marks.hasChildNodes()) return
  const lines = mark ? sheet.linesOf(mark.start + sheet.titleLength, mark.end + sheet.titleLength) : []
  sheet.marks.replaceChildren(...lines.map(createBox))
}

function createBox({ left, top, right, bottom }: Place): HTMLElement {
  const box = createElement('i', 'reader-speech-mark')
  const [width, height] = [right - left, bottom - top]
  Object.assign(box.style, { left: `${left}px`, top: `${top}px`, width: `${width}px`, height: `${height}px` })
  return box
}
