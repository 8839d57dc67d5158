/** Somebody whom the viewer has just blocked, and what they wrote where that happened. */
export interface BlockedPerson {
  /** Unknown for a comment whose author isn't named. */
  userId?: string
  commentId?: string
}

interface Written {
  readonly commentId: string
  readonly authorUserId: string | null
}

const listeners = new Set<(person: BlockedPerson) => void>()

/** For every list that shows what people wrote. Gives the remover. */
export function onPersonBlocked(listener: (person: BlockedPerson) => void): () => void {
  listeners.add(listener)
  return () => void listeners.delete(listener)
}

export function tellPersonBlocked(person: BlockedPerson): void {
  for (const listener of [...listeners]) listener(person)
}

export const isWrittenBy = ({ userId, commentId }: BlockedPerson, written: Written): boolean =>
  written.commentId === commentId || (Boolean(userId) && written.authorUserId === userId)
