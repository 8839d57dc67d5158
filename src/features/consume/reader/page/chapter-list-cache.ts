import { getAccountState } from '@/features/account/account-state'
import { ageMs } from '@/platform/clock'
import type { ReaderChaptersResult } from '../fetch-reader-chapters'
import type { ReaderSource } from '../reader-source'

export type ReaderChapterList = Extract<ReaderChaptersResult, { ok: true }>

const LIFETIME_MS = 300_000
const SIZE = 8
const LONGEST_ANSWER = 1_000_000

const entries = new Map<string, { storedAt: number; list: ReaderChapterList }>()
let owner = -1

/** Manuscripts are never kept. */
const keyOf = (source: ReaderSource): string | null =>
  source.kind === 'release' ? JSON.stringify([source.releaseId, source.token ?? '']) : null

/** Chapter lists of published stories, so that one that is opened again shows its text at once. */
export const readerChapterCache = {
  read(source: ReaderSource): ReaderChapterList | null {
    forgetOthers()
    const key = keyOf(source)
    const entry = key === null ? undefined : entries.get(key)
    if (!key || !entry) return null
    if (ageMs(entry.storedAt) <= LIFETIME_MS) return entry.list
    entries.delete(key)
    return null
  },
  store(source: ReaderSource, list: ReaderChapterList): void {
    forgetOthers()
    const key = keyOf(source)
    if (key === null || isTooLong(list)) return
    entries.delete(key)
    entries.set(key, { storedAt: Date.now(), list })
    for (const oldest of [...entries.keys()].slice(0, -SIZE)) entries.delete(oldest)
  },
  drop(source: ReaderSource): void {
    const key = keyOf(source)
    if (key !== null) entries.delete(key)
  },
}

/** What one person may read, another may not. */
function forgetOthers(): void {
  const generation = getAccountState().getSessionGeneration()
  if (generation !== owner) entries.clear()
  owner = generation
}

// Long stories would cost a pause if they were written out just to be measured.
function isTooLong(list: ReaderChapterList): boolean {
  const length = list.chapters.reduce((sum, { body }) => sum + body.length, 0)
  return length > LONGEST_ANSWER || JSON.stringify(list).length > LONGEST_ANSWER
}
