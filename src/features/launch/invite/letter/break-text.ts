export interface TextBox {
  width: number
  maxLines: number
  /** Between two characters. */
  spacing: number
}

/** The room that one character takes. */
type Measure = (character: string) => number

interface Piece {
  character: string
  startsWord: boolean
}

/** A line may not begin with these. */
const CLOSING = /^[，。！？、；：）》〉」』】”’…,.!?;:)\]}%]/
/** And not end with these. */
const OPENING = /^[（《〈「『【“‘([{]$/
const PAUSE = /^[，。！？；：》]$/

// What a line costs, and how it ends: few lines come first, then lines that end where a breath or a word does.
const LINE = 10
const AFTER_PAUSE = 0
const BETWEEN_WORDS = 0.1
const WITHIN_CHINESE = 0.35
const WITHIN_WORD = 50
const AT_MARK = 100

const characterBreaks = new Intl.Segmenter()
const wordBreaks = new Intl.Segmenter('zh', { granularity: 'word' })

/** What people see as one character stays whole, such as an emoji of several persons. */
export const charactersOf = (text: string): string[] =>
  Array.from(characterBreaks.segment(text), ({ segment }) => segment)

/** Lines for the middle of a page, each about as long as the next. What has no room ends in "…". */
export function breakText(text: string, box: TextBox, measure: Measure): string[] {
  const pieces = piecesOf(text.replaceAll('\r', '').trim())
  const lines = breakPieces(pieces, box, measure)
  if (lines.length <= box.maxLines) return lines
  // No more than this can fit, however the lines end.
  let room = box.maxLines * (box.width + box.spacing)
  const overflow = pieces.findIndex(({ character }) => (room -= measure(character) + box.spacing) < 0)
  for (let kept = overflow === -1 ? pieces.length : overflow; kept > 0; kept -= 1) {
    const last = pieces[kept - 1]?.character ?? ''
    if (OPENING.test(last) || PAUSE.test(last)) continue
    const cut = breakPieces([...pieces.slice(0, kept), ELLIPSIS], box, measure)
    if (cut.length <= box.maxLines) return cut
  }
  return [ELLIPSIS.character]
}

const ELLIPSIS: Piece = { character: '…', startsWord: false }

function piecesOf(text: string): Piece[] {
  return Array.from(wordBreaks.segment(text)).flatMap(({ segment: word }) =>
    charactersOf(word).map((character, place) => ({ character, startsWord: place === 0 })),
  )
}

function breakPieces(pieces: readonly Piece[], box: TextBox, measure: Measure): string[] {
  const end = pieces.findIndex(({ character }) => character === '\n')
  if (end === -1) return breakParagraph(pieces, box, measure)
  return [...breakParagraph(pieces.slice(0, end), box, measure), ...breakPieces(pieces.slice(end + 1), box, measure)]
}

/** Tries, for each place, every line that may end there, and keeps the cheapest way to it. */
function breakParagraph(pieces: readonly Piece[], { width, spacing }: TextBox, measure: Measure): string[] {
  if (pieces.length === 0) return ['']
  const ways: { cost: number; lines: string[] }[] = [{ cost: 0, lines: [] }]
  for (const [place, last] of pieces.entries()) {
    const endCost = LINE + costOfEnd(last, pieces[place + 1])
    let best = { cost: Infinity, lines: [''] }
    let line = ''
    let room = width + spacing
    for (let start = place; start >= 0; start -= 1) {
      const [before, first] = [ways[start], pieces[start]]
      if (!before || !first) break
      line = first.character + line
      room -= measure(first.character) + spacing
      if (room < 0 && start < place) break
      const cost = before.cost + endCost + (room / width) ** 2
      if (cost < best.cost) best = { cost, lines: [...before.lines, line.trim()] }
    }
    ways.push(best)
  }
  return ways.at(-1)?.lines ?? []
}

function costOfEnd({ character }: Piece, next: Piece | undefined): number {
  if (!next) return 0
  if (CLOSING.test(next.character) || OPENING.test(character)) return AT_MARK
  if (PAUSE.test(character)) return AFTER_PAUSE
  if (next.startsWord) return BETWEEN_WORDS
  return /\p{Script=Han}/u.test(character) ? WITHIN_CHINESE : WITHIN_WORD
}
