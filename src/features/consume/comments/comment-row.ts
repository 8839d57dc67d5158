import type { CommentItem } from './comment-records'
import type { CommentThread } from './comment-threads'

/** One comment as the sheet draws it. */
export interface CommentRow {
  readonly id: string
  readonly authorLabel: string
  readonly authorAvatarUrl?: string | null
  /** Without it nobody can open the author's page. */
  readonly authorUserId?: string | null
  /** What can be reported: the release's id, "/" and the comment's. */
  readonly reportTargetId?: string
  readonly isWorkAuthor?: boolean
  readonly isFriend?: boolean
  readonly body: string
  readonly createdAt: string
  /** For a reply: the comment that its thread began with. */
  readonly rootId?: string
  readonly replyToLabel?: string | null
  readonly replyCount?: number
  readonly repliesExpanded?: boolean
  readonly repliesLoading?: boolean
  readonly repliesError?: string
  readonly repliesHaveMore?: boolean
}

/** The comment that is answered. */
export type AnsweredComment = Pick<CommentRow, 'id' | 'authorLabel' | 'rootId'>

/**
 * Makes rows, and gives the same record again for a comment that has not changed: of a thousand rows only those that did
 * are drawn anew.
 */
export function createRowMaker() {
  const known = new WeakMap<CommentItem, { thread?: CommentThread; rootId?: string; row: CommentRow }>()

  return function rowOf(comment: CommentItem, { thread, rootId }: { thread?: CommentThread; rootId?: string }) {
    const earlier = known.get(comment)
    if (earlier && earlier.thread === thread && earlier.rootId === rootId) return earlier.row
    const row = describe(comment, thread, rootId)
    known.set(comment, { thread, rootId, row })
    return row
  }
}

function describe(comment: CommentItem, thread?: CommentThread, rootId?: string): CommentRow {
  const { commentId, releaseId, isOwn, ...shown } = comment
  return {
    ...shown,
    id: commentId,
    reportTargetId: isOwn ? undefined : `${releaseId}/${commentId}`,
    rootId,
    repliesExpanded: thread?.isExpanded,
    repliesLoading: thread?.isLoading && (!thread.isLoaded || thread.hasAskedForMore),
    repliesError: thread?.error,
    repliesHaveMore: Boolean(thread?.cursor),
  }
}
