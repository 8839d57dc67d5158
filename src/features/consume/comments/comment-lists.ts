import { isRefusal } from '@/api/api-client-error'
import { limitFor, readRows } from '@/components/list/read-rows'
import { isBlocking, type CommentFailure } from './comment-failures'
import type { CommentItem, CommentsPage } from './comment-records'
import { listComments, type ListCommentsOptions } from './comment-service'

const PAGE_SIZE = 20
/** The server gives no more at once. */
const MOST_COMMENTS = 100

interface CommentsReading {
  filter: ListCommentsOptions
  /** Null reads as many as are shown, from the top. */
  cursor: string | null
  shownCount: number
}

/** "isWhole" comments stand in place of those that are shown, the others below them. */
export async function readComments(
  releaseId: string,
  { filter, cursor: start, shownCount }: CommentsReading,
): Promise<{ ok: true; data: CommentsPage; isWhole: boolean } | CommentFailure> {
  if (start !== null) {
    const page = await listComments(releaseId, { ...filter, limit: PAGE_SIZE, cursor: start })
    if (page.ok) return { ...page, isWhole: false }
    if (!hasForgottenPlace(page)) return page
  }
  const answer = await readRows<CommentsPage, CommentFailure>(
    {
      keyOf: ({ commentId }) => commentId,
      read: ({ cursor, rowCount }) =>
        listComments(releaseId, { ...filter, cursor, limit: limitFor(rowCount, MOST_COMMENTS) }),
    },
    { rowCount: Math.max(1, start === null ? shownCount : shownCount + 1) },
  )
  return answer.ok ? { ...answer, isWhole: true } : answer
}

/** The list itself is still there. */
const hasForgottenPlace = (failure: CommentFailure): boolean =>
  isRefusal(failure) && !isBlocking(failure.error) && failure.error.kind !== 'thread_unavailable'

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
