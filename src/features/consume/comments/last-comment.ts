import { createLastAnswer } from '@/api/read-after-change'

interface SentComment {
  releaseId: string
  kind: string
  /** The comment that it answers. */
  parentId?: string | null
}

interface LastComment extends SentComment {
  commentId: string
  /** "visible", or anything else while others can't see it yet. */
  state: string
}

const last = createLastAnswer<LastComment>('/api/v1/comments')

/** What the viewer has said last. Lists that are read right after that must have it. */
export const noteLastComment = (
  { releaseId, parentId, kind }: SentComment,
  { commentId, state }: Pick<LastComment, 'commentId' | 'state'>,
): void => last.note({ releaseId: releaseId.trim(), parentId, kind, commentId, state })

interface ListedComments {
  releaseId: string
  kind?: string
  /** Only the replies to this comment; otherwise the list has none. */
  threadRootId?: string
  items: readonly { commentId: string }[]
}

/** Whether a list, as it was read, knows of all that was just said. */
export const hasLastComment = (list: ListedComments): boolean => last.isKnown((comment) => isShown(comment, list))

/** Nothing for lists to which it doesn't belong. */
function isShown(comment: LastComment, { releaseId, kind, threadRootId, items }: ListedComments): boolean | undefined {
  const { parentId = null, commentId } = comment
  const isElsewhere = comment.releaseId !== releaseId.trim() || (kind && comment.kind !== kind)
  if (comment.state !== 'visible' || isElsewhere) return undefined
  const isListed = (id: string | null): boolean => items.some((item) => item.commentId === id)
  const isHere = threadRootId ? parentId === threadRootId || isListed(parentId) : !parentId
  return isHere ? isListed(commentId) : undefined
}
