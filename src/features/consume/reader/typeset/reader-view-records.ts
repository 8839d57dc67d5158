/*
 * Types for the two-way traffic with the reader's view: watched values, the layout ticket first
 * among them, go in, and calls with their payloads come back.
 */
import type { ReaderPrefs } from '../reader-prefs'
import type { ListeningPosition, ReaderPosition, ReaderSpeechMark, TurnDirection } from '../reader-text-records'

export interface ReaderLayoutTicket {
  /** Of the element that the text is built in. */
  id: string
  key: string
  title: string
  paragraphs: string[]
  bodyRenderRevision: number
  mode: ReaderPrefs['readingMode']
  fontSize: ReaderPrefs['fontSize']
  lineHeight: ReaderPrefs['lineHeight']
  ratio: number
  /**
   * `changesOf` compares it with the last ticket's: another number asks for the place anew, even
   * when the ratio is the same.
   */
  seek: number
  blocked: boolean
  loading: boolean
  canPrev: boolean
  canNext: boolean
}

export interface ReaderViewWatched {
  update: ReaderLayoutTicket
  updateSpeech: { mark: ReaderSpeechMark | null }
  capturePosition: number
}

export interface ReaderViewCalls {
  progress: ReaderPosition
  boundary: TurnDirection
  toggle: null
  selection: boolean
  manualTurn: null
  listeningPosition: ListeningPosition
  bodyRendered: number
}
