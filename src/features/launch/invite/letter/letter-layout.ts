import type { TypeFace } from '@/platform/canvas'
import { breakText, charactersOf } from './break-text'
import { CHECK_IN_TEXT, letterTexts, type LetterContent, type LetterPage } from './letter-texts'

/** The letter's own units. The picture of it is three times as large. */
export const LETTER_WIDTH = 287
export const LETTER_HEIGHT = 580

/** Where the art of each page lies. What is written inside lies on a sheet that reaches beyond the letter's edges. */
export const ART_PLACES = [
  { x: 0, y: 0, width: LETTER_WIDTH, height: LETTER_HEIGHT },
  { x: -10, y: -7, width: 307, height: 600 },
] as const

/** The room that a character takes where the type is one unit high. */
type MeasureLetter = (character: string, face: TypeFace) => number

export interface LetterLine {
  /** What is set in one go, from its left edge. Spaced type is set character by character. */
  pieces: readonly { text: string; x: number }[]
  /** The middle of its height. */
  y: number
  size: number
  face: TypeFace
  color: string
}

export interface LetterBox {
  text: string
  x: number
  top: number
  width: number
  size: number
  /** The text gets smaller rather than longer, down to this. */
  smallest?: number
  lineHeight: number
  maxLines?: number
  /** The lines stand in the middle of it. */
  height?: number
  spacing?: number
  isSerif?: boolean
  weight?: number
  align?: 'right'
  color?: string
}

// Every phone has one of each.
const SANS = '"PingFang SC", "Microsoft YaHei", sans-serif'
const SERIF = '"Songti SC", STSong, "Noto Serif CJK SC", serif'
const INK = '#461e1e'
const SMALLER = 0.287

export const layOutBoxes = (boxes: readonly LetterBox[], measure: MeasureLetter): LetterLine[] =>
  boxes.flatMap((box) => layOutBox(box, measure))

export const letterBoxes = (page: LetterPage, content: LetterContent): LetterBox[] =>
  (page === 0 ? coverBoxes : contentBoxes)(content)

export const layOutLetter = (page: LetterPage, content: LetterContent, measure: MeasureLetter): LetterLine[] =>
  layOutBoxes(letterBoxes(page, content), measure)

function coverBoxes(content: LetterContent): LetterBox[] {
  const { title, hasDramaTitle } = letterTexts(content)
  const place = { x: 28.7, top: 481.4, width: 229.6, height: 58, lineHeight: 25.2, maxLines: 2 }
  const type = { size: 18, smallest: 14, weight: 600, isSerif: true, spacing: 0.4305, color: 'rgba(255,255,255,.55)' }
  return hasDramaTitle ? [{ text: title.text, ...place, ...type }] : []
}

function contentBoxes(content: LetterContent): LetterBox[] {
  const { title, description, slotText, tierLabel, inviterName } = letterTexts(content)
  const titleType = title.long
    ? { top: 58, size: 20, lineHeight: 24, height: 58, spacing: 1, maxLines: 2 }
    : { top: 70, size: 24, lineHeight: 34, height: 34, spacing: 1.2 }
  const fact = { size: 16, smallest: 9.184, lineHeight: 21, weight: 600 }
  return [
    { text: title.text, x: 24, width: 240, smallest: 16, isSerif: true, ...titleType },
    {
      text: description,
      x: 31,
      top: 132,
      width: 229,
      size: 12,
      lineHeight: 20,
      maxLines: 4,
      height: 80,
      spacing: -0.24,
    },
    { text: slotText, x: 57, top: 252, width: 173, ...fact },
    { text: CHECK_IN_TEXT, x: 69, top: 308, width: 150, ...fact },
    { text: tierLabel, x: 69, top: 364, width: 150, ...fact, color: '#e6cba9' },
    { text: inviterName, x: 78, top: 503, width: 73, ...fact, size: 18, smallest: 10.332, align: 'right' },
    // Signs together with the name, or alone.
    { text: '敬邀', x: inviterName ? 157 : 78, top: 503, width: inviterName ? 36 : 131, ...fact, isSerif: true },
  ]
}

function layOutBox(box: LetterBox, measure: MeasureLetter): LetterLine[] {
  const { smallest = box.size, lineHeight, maxLines = 1, spacing = 0, weight = 400, color = INK } = box
  const face = { family: box.isSerif ? SERIF : SANS, weight }
  let size = box.size
  const breakLines = (lines: number): string[] =>
    breakText(box.text, { width: box.width, maxLines: lines, spacing }, (character) => measure(character, face) * size)
  while (size > smallest && breakLines(Infinity).length > maxLines) size = Math.max(smallest, size - SMALLER)

  const lines = box.text ? breakLines(maxLines) : []
  const height = lines.length * lineHeight
  const top = box.top + ((box.height ?? height) - height) / 2
  return lines.map((line, place) => {
    const pieces: { text: string; x: number }[] = []
    let width = 0
    for (const text of charactersOf(line)) {
      pieces.push({ text, x: width })
      width += measure(text, face) * size + spacing
    }
    const free = box.width - width + spacing
    const left = box.x + (box.align === 'right' ? free : free / 2)
    return {
      pieces: spacing ? pieces.map(({ text, x }) => ({ text, x: left + x })) : [{ text: line, x: left }],
      y: top + (place + 0.5) * lineHeight,
      size,
      face,
      color,
    }
  })
}
