/*
 * Keeps the reader's display settings and reading places under string keys, as JSON or plain text.
 * The functions work on whatever `ReaderStorage` they are given; `readerStorage` is the one backed
 * by the phone, and it turns thrown errors into null or false. What is read passes a schema first,
 * so one bad setting falls back alone, while a bookmark that doesn't fit counts as none. Place
 * keys carry the source's kind and id, which keeps a manuscript and a release with equal ids
 * apart.
 */
import * as v from 'valibot'
import { decodeOrNull, filledTrimmed } from '@/lib/decode'
import { parseJson } from '@/lib/parse-json'
import { storage as phoneStorage } from '@/platform/storage'
import { DEFAULT_READER_PREFS, READER_CHOICES, type ReaderPrefs } from './reader-prefs'
import { clampRatio } from './reader-ratio'
import { storyIdOf, type ReaderSource } from './reader-source'

const PREFS_KEY = 'lumo.reader.prefs'

/** Holds texts. Null when there is none or it can't be read; false when it can't be stored. */
export interface ReaderStorage {
  get(key: string): string | null
  set(key: string, value: string): boolean
}

/** Where somebody stopped in a story on this phone. */
export interface ReaderBookmark {
  chapterId: string
  ratio: number
  updatedAt: number
}

export const readerStorage: ReaderStorage = {
  get(key) {
    try {
      const value = phoneStorage.get(key)
      // A value of another type counts as none, so callers get text or null.
      return typeof value === 'string' ? value : null
    } catch {
      return null
    }
  },
  set(key, value) {
    try {
      phoneStorage.set(key, value)
      return true
    } catch {
      return false
    }
  },
}

const prefsSchema = v.object({
  readingMode: v.fallback(v.picklist(READER_CHOICES.readingMode), DEFAULT_READER_PREFS.readingMode),
  theme: v.fallback(v.picklist(READER_CHOICES.theme), DEFAULT_READER_PREFS.theme),
  fontSize: v.fallback(v.picklist(READER_CHOICES.fontSize), DEFAULT_READER_PREFS.fontSize),
  lineHeight: v.fallback(v.picklist(READER_CHOICES.lineHeight), DEFAULT_READER_PREFS.lineHeight),
})

export const readReaderPrefs = (storage: ReaderStorage): ReaderPrefs =>
  decodeOrNull(prefsSchema, parseJson(storage.get(PREFS_KEY))) ?? { ...DEFAULT_READER_PREFS }

/**
 * Picks the four settings by name, so other properties on the object are not stored.
 */
export function saveReaderPrefs(storage: ReaderStorage, prefs: ReaderPrefs): boolean {
  const { readingMode, theme, fontSize, lineHeight } = prefs
  return storage.set(PREFS_KEY, JSON.stringify({ readingMode, theme, fontSize, lineHeight }))
}

/**
 * A time that isn't finite rejects the whole bookmark, while a ratio that fails becomes 0. Numeric
 * text is accepted too: "0.5" is read as 0.5.
 */
const bookmarkSchema = v.object({
  chapterId: filledTrimmed,
  ratio: v.fallback(v.pipe(v.unknown(), v.transform(Number), v.transform(clampRatio)), 0),
  updatedAt: v.pipe(v.unknown(), v.transform(Number), v.finite()),
})

export const readReaderBookmark = (storage: ReaderStorage, source: ReaderSource): ReaderBookmark | null =>
  decodeOrNull(bookmarkSchema, parseJson(storage.get(`lumo.reader.bookmark.${nameOf(source)}`)))

/** Keeps the place in the chapter, and the chapter as the story's last one. A phone that stores nothing reads on. */
export function saveReadingPosition(
  storage: ReaderStorage,
  source: ReaderSource,
  position: { chapterId: string; ratio: number },
): void {
  const ratio = clampRatio(position.ratio)
  if (!position.chapterId) return
  storage.set(`lumo.reader.scroll.${nameOf(source)}:${position.chapterId}`, String(ratio))
  // An id of spaces alone passes the check above and gets its scroll entry, but no bookmark.
  const chapterId = position.chapterId.trim()
  if (!chapterId) return
  const bookmark: ReaderBookmark = { chapterId, ratio, updatedAt: Date.now() }
  storage.set(`lumo.reader.bookmark.${nameOf(source)}`, JSON.stringify(bookmark))
}

const nameOf = (source: ReaderSource): string => `${source.kind}:${storyIdOf(source)}`
