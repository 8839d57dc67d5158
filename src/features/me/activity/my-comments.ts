/*
 * Reads what the viewer has said of works, page by page. The shared cursor fetch calls the
 * decoder, which puts each row through `readEntry`, and that leaves the work itself to
 * `readResource`. Rows with unknown words or missing names are refused instead of being patched
 * up. `appendMyCommentsPage` joins pages by comment id, the same key that decoding uses.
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
import { isFilled } from '@/lib/text-values'
import { readWorkOf } from './work-of'

/**
 * The types below are derived from these two lists, so a word added here is accepted by
 * `readEntry` and must also be handled wherever entries are shown.
 */
const STATES = ['visible', 'hidden', 'deleted'] as const
const CATEGORIES = ['review', 'comment', 'reply'] as const

/** Something that somebody has said of a work. */
export interface MyCommentEntry {
  commentId: string
  releaseId: string
  state: (typeof STATES)[number]
  kind: string
  category: (typeof CATEGORIES)[number]
  /**
   * Null where the row names no parent; an empty text is turned into null too.
   */
  parentId: string | null
  /** Only of a visible one. */
  body: string | null
  /**
   * '我' for a visible review or comment, '匿名用户' for a reply and for anything that isn't visible.
   */
  authorLabel: string
  createdAt: string
  resource: CollectionResource
}

const keyOf = ({ commentId }: MyCommentEntry): string => commentId

export const appendMyCommentsPage = createPageMerge({ keyOf, name: 'comments', changedCode: 'comment_item_mutated' })

function readEntry(row: RawRecord): MyCommentEntry {
  const commentId = firstText(row.commentId)
  const releaseId = firstText(row.releaseId)
  const kind = firstText(row.kind)
  // Searching the list gives back a value of the narrow type, or undefined for an unknown word, so
  // no cast is needed.
  const state = STATES.find((known) => known === row.state)
  const category = CATEGORIES.find((known) => known === row.category)
  const { body, createdAt } = row
  const isNamed = commentId !== '' && releaseId !== '' && kind !== ''
  check(isNamed && state !== undefined && category !== undefined && isDate(createdAt), 'comments_page_invalid_item')
  // Only a visible entry must bring a body. A hidden or deleted one passes without it, and a body
  // sent along with it is dropped below.
  check(state !== 'visible' || isFilled(body), 'comments_visible_body_missing')
  return {
    commentId,
    releaseId,
    state,
    kind,
    category,
    parentId: firstText(row.parentId) || null,
    body: state === 'visible' ? String(body) : null,
    authorLabel: state === 'visible' && category !== 'reply' ? '我' : '匿名用户',
    createdAt,
    resource: readResource(row, releaseId),
  }
}

/**
 * The cover's media id is set to null after the spread, so one that the row brings never reaches
 * the reader.
 */
function readResource(row: RawRecord, releaseId: string): CollectionResource {
  const { fields, availability } = readWorkOf(row)
  check(availability !== undefined, 'comments_resource_invalid')
  const rules = { name: 'comments_resource', coverCode: 'comments_resource_missing_public_fields' }
  return readCollectionResource({ ...fields, coverMediaId: null }, { releaseId, availability, ...rules })
}

export const decodeMyCommentsPage = (value: unknown, cursor?: string | null) =>
  decodeCursorPage(value, { name: 'comments_page', cursor, readItem: readEntry, keyOf })

interface MyCommentsPageOptions extends CursorPageOptions {
  /**
   * Narrower than an entry's own category: 'reply' is accepted in a row but can't be asked for.
   */
  category?: 'review' | 'comment'
}

export const fetchMyCommentsPage = ({ category, ...options }: MyCommentsPageOptions = {}) =>
  fetchCursorPage(
    { path: '/api/v1/comments/mine', label: '评论', filter: { category }, decode: decodeMyCommentsPage },
    options,
  )
