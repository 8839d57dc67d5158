import type { PendingTurn } from '../records/pending-turns'

/** Where somebody is who talks in a window. */
export interface WindowPlace {
  /** Its name. Without one there is only this window. */
  windowId?: string
  /** What its user has chosen: "新聊天", or one of the chats. Null: nothing, so the window opens a chat by itself. */
  chosen: 'new' | 'chat' | null
  /** The chats of its talk, as far as they are known. */
  chats: readonly string[]
}

/**
 * Whether a window shows a text that the history doesn't tell yet. Such a text has a chat, or waits for one: for a chat that
 * couldn't be read, for a new one, or for any. All that waits, but for what waits for a chat that exists, is in "新聊天".
 */
export function isTextShown({ chatId, windowId, inputTarget }: PendingTurn, place: WindowPlace): boolean {
  if (chatId !== null) return place.chats.includes(chatId)
  // Two windows could send it into two chats.
  if (windowId !== place.windowId) return false
  if (inputTarget?.kind === 'chat') return place.chats.includes(inputTarget.chatId)
  return place.chosen === 'new' || (place.chosen === null && !inputTarget)
}
