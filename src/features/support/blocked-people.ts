import { createListeners } from '@/lib/listeners'

/** Somebody whom the viewer has just blocked, and where that happened. */
export interface BlockedPerson {
  /** Unknown for a comment whose author isn't named. */
  userId?: string
  commentId?: string
  /** The talk with them: its page may not know who they are. */
  conversationId?: string
}

interface Written {
  readonly commentId: string
  readonly authorUserId: string | null
}

const listeners = createListeners<[person: BlockedPerson]>()

/** For every list that shows what people wrote. Gives the remover. */
export const onPersonBlocked = listeners.add

export const tellPersonBlocked = listeners.tell

export const isWrittenBy = ({ userId, commentId }: BlockedPerson, written: Written): boolean =>
  written.commentId === commentId || (Boolean(userId) && written.authorUserId === userId)
