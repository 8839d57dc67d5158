/** Where the reader is in a chapter: the first character in view. */
export interface ReaderPosition {
  /** 0 at the title's first character, 1 at the last character of the text. */
  ratio: number
  /** From 1. Scrolled text is one page. */
  page: number
  pages: number
  chapterKey: string
  /** Counts 16-bit units over the paragraphs, joined with nothing between them. */
  offset: number
}

/** The answer to a `positionRequest`. */
export interface ListeningPosition extends ReaderPosition {
  requestId: number
}

/** The sentence that is read aloud. Offsets count like those of a position. */
export interface ReaderSpeechMark {
  /** The chapter that it belongs to. */
  key: string
  start: number
  /** The first unit behind the sentence. */
  end: number
  /** The place that is being spoken. */
  anchor: number
  /** Keeps the spoken place in view. */
  follow: boolean
}

/** Back over the first page, or on over the last one. */
export type TurnDirection = -1 | 1
