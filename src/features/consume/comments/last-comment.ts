import { knowsOfChanges } from '@/api/read-after-change'
import { monotonicNowMs } from '@/platform/clock'

interface SentComment {
  releaseId: string
  kind: string
  /** The comment that it answers. */
  parentId?: string | null
}

let last: (SentComment & { commentId: string; isVisible: boolean; atMs: number }) | undefined

/** What the viewer has said last. Lists that are read right after that must have it. */
export function noteLastComment(
  { releaseId, parentId, kind }: SentComment,
  { commentId, state }: { commentId: string; state: string },
): void {
  const isVisible = state === 'visible'
  last = { releaseId: releaseId.trim(), parentId, kind, commentId, isVisible, atMs: monotonicNowMs() }
}

interface ListedComments {
  releaseId: string
  kind?: string
  /** Only the replies to this comment; otherwise the list has none. */
  threadRootId?: string
  items: readonly { commentId: string }[]
}

/** Whether a list, as it was read, knows of all that was just said. */
export const hasLastComment = (list: ListedComments): boolean =>
  knowsOfChanges('/api/v1/comments', last?.atMs, isLastShown(list))

/** Nothing for lists to which it doesn't belong. */
function isLastShown({ releaseId, kind, threadRootId, items }: ListedComments): boolean | undefined {
  if (!last?.isVisible || last.releaseId !== releaseId.trim() || (kind && last.kind !== kind)) return undefined
  const { parentId = null, commentId } = last
  const isListed = (id: string | null): boolean => items.some((item) => item.commentId === id)
  const isHere = threadRootId ? parentId === threadRootId || isListed(parentId) : !parentId
  return isHere ? isListed(commentId) : undefined
}
