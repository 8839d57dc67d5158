/*
 * Reads the viewer's history from the server page by page. `fetchHistoryPage` hands its decoder to
 * the shared cursor fetch, the decoder puts each row through `readEntry`, and `appendHistoryPage`
 * joins a decoded page to the list held so far. Decoding and joining use the same key, so both
 * agree on which entries are the same.
 */
import { createPageMerge } from '@/features/consume/content/account-cursor-list'
import { readCollectionResource, type CollectionResource } from '@/features/consume/content/collection-resource'
import {
  check,
  decodeCursorPage,
  fetchCursorPage,
  firstText,
  isDate,
  type CursorPageOptions,
} from '@/features/consume/content/cursor-page'
import type { RawRecord } from '@/features/consume/content/field-checks'
import { nonNegativeSafeIntOrNull } from '@/features/consume/content/public-counts'
import { readWorkOf } from './work-of'

/** A work that somebody has watched or read, and how far. */
export interface HistoryEntry {
  releaseId: string
  /** The episode or chapter. */
  componentId: string
  /** Seconds of a video. Of a story the chapter's number if `componentId` is "novel", else ten-thousandths of it. */
  lastPosition: number
  updatedAt: string
  /** Each entry has its own. */
  cursor: string
  resource: CollectionResource
}

/**
 * Entries are told apart by cursor, not by release: two entries for one release with different
 * cursors both stay.
 */
const keyOf = ({ cursor }: HistoryEntry): string => cursor

export const appendHistoryPage = createPageMerge({ keyOf, name: 'history', changedCode: 'history_item_mutated' })

/**
 * Raw values are read first and checked together, then the work is read. The checks also narrow
 * the types, so `lastPosition` and `availability` can be used below without further tests.
 */
function readEntry(row: RawRecord): HistoryEntry {
  const { fields, availability } = readWorkOf(row)
  const releaseId = firstText(row.releaseId)
  const componentId = firstText(row.componentId)
  const cursor = firstText(row.cursor)
  const lastPosition = nonNegativeSafeIntOrNull(row.lastPosition)
  const { updatedAt } = row
  const isNamed = releaseId !== '' && componentId !== '' && cursor !== ''
  // A position of 0 passes, since only null means that no usable number came.
  check(
    isNamed && lastPosition !== null && isDate(updatedAt) && availability !== undefined,
    'history_page_invalid_item',
  )
  const resource = readCollectionResource(fields, { releaseId, availability, name: 'history_resource' })
  return { releaseId, componentId, lastPosition, updatedAt, cursor, resource }
}

/**
 * The cursor given here is passed on with the page, so the shared decoder knows which one was
 * asked for.
 */
export const decodeHistoryPage = (value: unknown, cursor?: string | null) =>
  decodeCursorPage(value, { name: 'history_page', cursor, readItem: readEntry, keyOf })

interface HistoryPageOptions extends CursorPageOptions {
  /** Both without it. */
  contentKind?: 'novel' | 'drama'
}

export const fetchHistoryPage = ({ contentKind, ...options }: HistoryPageOptions = {}) =>
  fetchCursorPage(
    { path: '/api/v1/history', label: '历史', filter: { content_kind: contentKind }, decode: decodeHistoryPage },
    options,
  )
