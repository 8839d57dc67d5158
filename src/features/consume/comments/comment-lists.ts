import { limitFor, readOn } from '@/components/list/read-rows'
import type { CommentFailure } from './comment-failures'
import type { CommentItem, CommentsPage } from './comment-records'
import { listComments, type ListCommentsOptions } from './comment-service'

/** The server gives no more at once. */
const MOST_COMMENTS = 100

interface CommentsReading {
  filter: ListCommentsOptions
  /** Null reads as many as are shown, from the top. */
  cursor: string | null
  shownCount: number
  isWanted(): boolean
}

/** "isWhole" comments stand in place of those that are shown, the others below them. */
export const readComments = (releaseId: string, { filter, ...wanted }: CommentsReading) =>
  readOn<CommentsPage, CommentFailure>(
    {
      keyOf: ({ commentId }) => commentId,
      read: ({ cursor, rowCount }) =>
        listComments(releaseId, { ...filter, cursor, limit: limitFor(rowCount, MOST_COMMENTS) }),
    },
    wanted,
  )

/** Each comment once: in the place where it came first, with what was said of it last. */
export function mergeComments(known: readonly CommentItem[], added: readonly CommentItem[]): CommentItem[] {
  const all = new Map<string, CommentItem>()
  for (const comment of [...known, ...added]) all.set(comment.commentId, comment)
  return [...all.values()]
}

/** Puts a comment first that the list may not have reached yet. */
export function prependFocusItem(list: readonly CommentItem[], item?: CommentItem | null): readonly CommentItem[] {
  return !item || list.some(({ commentId }) => commentId === item.commentId) ? list : [item, ...list]
}
