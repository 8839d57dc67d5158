/** Estimates without asking the fonts, so that a poster has the same lines on every phone. */
const widthOf = (character: string): number => {
  if (/\s/.test(character)) return 0.32
  if (character === '·') return 0.45
  return character >= '!' && character <= '~' ? 1.15 : 1
}

/** A short word, a date or a character, with the marks that close it: no line may begin with one of those. */
const UNBROKEN = /(?:[!-~]{1,10}(?![!-~])|[^])[，。、；：！？…》」』）”’]{0,3}/gu

export function measureShareText(text: string, fontSize: number): number {
  return Array.from(text).reduce((width, character) => width + widthOf(character) * fontSize, 0)
}

/** Never empty: a text without a word is one empty line. */
export function wrapShareText(text: string, fontSize: number, maxWidth: number): string[] {
  return text
    .replaceAll('\r', '')
    .split('\n')
    .flatMap((line) => wrapLine(line, fontSize, maxWidth))
}

function wrapLine(line: string, fontSize: number, maxWidth: number): string[] {
  const lines = ['']
  let width = 0
  for (const [piece] of line.matchAll(UNBROKEN)) {
    const wanted = measureShareText(piece, fontSize)
    if (lines.at(-1) && width + wanted > maxWidth) {
      lines.push('')
      width = 0
    }
    lines[lines.length - 1] += piece
    width += wanted
  }
  return lines
}
