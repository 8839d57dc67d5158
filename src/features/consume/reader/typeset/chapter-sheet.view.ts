/** The text of one chapter as elements, and the places of its characters. */
export interface ChapterSheet {
  /** Carries text and marks, and moves when a page is turned. */
  element: HTMLElement
  typeset: HTMLElement
  marks: HTMLElement
  titleLength: number
  /** Counts 16-bit units over title and paragraphs, as every offset here. */
  length: number
  /** The first paragraph, the title aside, has been laid out. */
  hasBody(): boolean
  /** The box of the character at an offset, measured from the typeset's corner. */
  placeOf(offset: number): Place | undefined
  /** The line boxes between two offsets. */
  linesOf(start: number, end: number): Place[]
}

export interface Place {
  left: number
  top: number
  right: number
  bottom: number
}

/** The writer's words in one block. */
interface TextRun {
  block: HTMLElement
  start: number
  length: number
}

type Measure = (run: TextRun, start: number, end: number) => Place[]

export function setChapter(title: string, paragraphs: readonly string[]): ChapterSheet {
  const blocks = [title, ...paragraphs].map((text, index) => createBlock(index === 0 ? 'h1' : 'p', text, index))
  const typeset = createElement('div', 'reader-typeset', blocks)
  const marks = createElement('div', 'reader-speech-marks')
  marks.setAttribute('aria-hidden', 'true')
  const runs = runsOf(blocks)
  const length = title.length + paragraphs.reduce((sum, text) => sum + text.length, 0)

  const measure: Measure = (run, start, end) => {
    const corner = typeset.getBoundingClientRect()
    // A page that is just opening may be drawn a little smaller than it is.
    const scale = corner.width / readSize(typeset).width
    const boxes = rangesIn(run, start, end).flatMap((range) => [...range.getClientRects()])
    return boxes.map((box) => ({
      left: (box.left - corner.left) / scale,
      top: (box.top - corner.top) / scale,
      right: (box.right - corner.left) / scale,
      bottom: (box.bottom - corner.top) / scale,
    }))
  }

  return {
    element: createElement('div', 'reader-sheet', [typeset, marks]),
    typeset,
    marks,
    titleLength: title.length,
    length,
    hasBody: () => (blocks[1]?.getClientRects().length ?? 0) > 0,
    placeOf: (offset) => {
      const run = runs.filter(({ start }) => start <= offset).at(-1) ?? runs[0]
      return run && placeIn(run, offset - run.start, measure)
    },
    linesOf(start, end) {
      return runs
        .filter((run) => run.start < end && run.start + run.length > start)
        .flatMap((run) => measure(run, Math.max(0, start - run.start), Math.min(run.length, end - run.start)))
    },
  }
}

/** To the fraction of a pixel, as it is laid out and not as it is drawn. */
export function readSize(element: HTMLElement): { width: number; height: number } {
  const { width, height } = getComputedStyle(element)
  return { width: Number.parseFloat(width), height: Number.parseFloat(height) }
}

export function createElement(name: string, className: string, children: readonly Node[] = []): HTMLElement {
  const element = document.createElement(name)
  element.className = className
  element.append(...children)
  return element
}

function createBlock(name: string, text: string, index: number): HTMLElement {
  const block = document.createElement(name)
  block.textContent = text
  block.dataset.readerParagraph = String(index)
  return block
}

/** Empty paragraphs have none. */
function runsOf(blocks: readonly HTMLElement[]): TextRun[] {
  let start = 0
  return blocks.flatMap((block) => {
    const run = { block, start, length: block.textContent.length }
    start += run.length
    return run.length > 0 ? [run] : []
  })
}

/** White space that the line break swallowed has no box: then the next character's counts, or else the one before. */
function placeIn(run: TextRun, index: number, measure: Measure): Place | undefined {
  const last = run.length - 1
  const wanted = Math.min(index, last)
  const boxAt = (at: number): Place | undefined => measure(run, at, at + 1)[0]
  for (let at = wanted; at <= last; at += 1) {
    const place = boxAt(at)
    if (place) return place
  }
  for (let at = wanted - 1; at >= 0; at -= 1) {
    const place = boxAt(at)
    if (place) return place
  }
  return undefined
}

/**
 * Where some of the writer's characters stand. A browser that translates the page has put texts of its own there, which may be longer
 * or shorter: then it is their share of these.
 */
function rangesIn({ block, length }: TextRun, start: number, end: number): Range[] {
  const scale = block.textContent.length / length
  const [from, to] = [Math.floor(start * scale), Math.ceil(end * scale)]
  let textStart = 0
  return textsIn(block).flatMap((text) => {
    const [first, last] = [Math.max(0, from - textStart), Math.min(text.length, to - textStart)]
    textStart += text.length
    return first < last ? [rangeOf(text, first, last)] : []
  })
}

function textsIn(block: HTMLElement): Text[] {
  const texts: Text[] = []
  const walker = document.createTreeWalker(block, NodeFilter.SHOW_TEXT)
  while (walker.nextNode()) if (walker.currentNode instanceof Text) texts.push(walker.currentNode)
  return texts
}

/** Takes both halves of a character beyond the first 65,536. */
function rangeOf(text: Text, start: number, end: number): Range {
  const isWithinCharacter = (at: number): boolean => at > 0 && (text.data.codePointAt(at - 1) ?? 0) > 0xffff
  const range = document.createRange()
  range.setStart(text, isWithinCharacter(start) ? start - 1 : start)
  range.setEnd(text, isWithinCharacter(end) ? end + 1 : end)
  return range
}
