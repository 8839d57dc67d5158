import type { CommentItem } from './comment-records'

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
