interface SentComment {
  releaseId: string
  kind: string
  /** The comment that it answers. */
  parentId?: string | null
}

let last: (SentComment & { commentId: string }) | undefined

/** What the viewer has said last. Lists that are read right after that must have it. */
export function noteLastComment(
  { releaseId, parentId, kind }: SentComment,
  { commentId, state }: { commentId: string; state: string },
): void {
  last = state === 'visible' ? { releaseId: releaseId.trim(), parentId, kind, commentId } : undefined
}

interface ListedComments {
  releaseId: string
  kind?: string
  /** Only the replies to this comment; otherwise the list has none. */
  threadRootId?: string
  items: readonly { commentId: string }[]
}

/** Also true of lists to which it doesn't belong. */
export function hasLastComment({ releaseId, kind, threadRootId, items }: ListedComments): boolean {
  if (!last || last.releaseId !== releaseId.trim() || (kind && last.kind !== kind)) return true
  const { parentId = null, commentId } = last
  const isListed = (id: string | null): boolean => items.some((item) => item.commentId === id)
  const isHere = threadRootId ? parentId === threadRootId || isListed(parentId) : !parentId
  return !isHere || isListed(commentId)
}
