import type { ReaderSpeechMark } from '../reader-text-records'
import { createElement, type ChapterSheet } from './chapter-sheet.view'

/** Marks lie on the sheet and move with it. They are drawn anew only when the text or the sentence changes. */
export function drawSpeechMarks(sheet: ChapterSheet, mark: ReaderSpeechMark | null): void {
  if (!mark && !sheet.marks.hasChildNodes()) return
  const lines = mark ? sheet.linesOf(mark.start + sheet.titleLength, mark.end + sheet.titleLength) : []
  const boxes = lines.map(({ left, top, right, bottom }) => {
    const box = createElement('i', 'reader-speech-mark')
    Object.assign(box.style, {
      left: `${left}px`,
      top: `${top}px`,
      width: `${right - left}px`,
      height: `${bottom - top}px`,
    })
    return box
  })
  sheet.marks.replaceChildren(...boxes)
}
