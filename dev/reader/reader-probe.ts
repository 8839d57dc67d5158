/*
 * Makes the object through which a script outside the page steers the reader and sees what it
 * reports. Chapter and preferences start from the page's query, the rest from neutral values. The
 * state is reactive, so a change from outside reaches what renders from it, while the events are a
 * plain list that triggers nothing.
 */
import { reactive } from 'vue'
import { DEFAULT_READER_PREFS, READER_CHOICES, type ReaderPrefs } from '@/features/consume/reader/reader-prefs'
import type { ReaderSpeechMark } from '@/features/consume/reader/reader-text-records'

/** For measurements and browser tests: what the page gives to the text, and what it has heard from it. */
export interface ReaderProbe {
  state: ReaderState
  events: { name: string; value?: unknown }[]
}

export interface ReaderState {
  chapter: number
  prefs: ReaderPrefs
  ratio: number
  seek: number
  isChromeOpen: boolean
  isBlocked: boolean
  speech: ReaderSpeechMark | null
  positionRequest: number
  bodyRenderRevision: number
}

declare global {
  interface Window {
    readerProbe: ReaderProbe
  }
}

export function createReaderProbe(query: URLSearchParams): ReaderProbe {
  // A value counts only if it is among the choices. A missing or unknown one falls back to the
  // default.
  const chosen = <Name extends keyof ReaderPrefs>(name: Name): ReaderPrefs[Name] =>
    READER_CHOICES[name].find((choice) => choice === query.get(name)) ?? DEFAULT_READER_PREFS[name]
  // Chapters count from 1 in the query and from 0 in the state: chapter=3 becomes 2, and no
  // chapter gives 0.
  const state = reactive<ReaderState>({
    chapter: Number(query.get('chapter') ?? 1) - 1,
    prefs: {
      readingMode: chosen('readingMode'),
      theme: chosen('theme'),
      fontSize: chosen('fontSize'),
      lineHeight: chosen('lineHeight'),
    },
    ratio: 0,
    seek: 0,
    isChromeOpen: false,
    isBlocked: false,
    speech: null,
    positionRequest: 0,
    bodyRenderRevision: 0,
  })
  return { state, events: [] }
}
