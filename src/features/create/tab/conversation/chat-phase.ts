import type { ChatDisplayMessage } from '../../chat/messages/display-message'

export type ChatPhase = 'loading' | 'ready' | 'empty' | 'error'

interface ChatStanding {
  rows: readonly ChatDisplayMessage[]
  /** The restore has ended, well or not. */
  isSettled: boolean
  /** The phone had a copy of it. */
  isKept: boolean
  error: string | null
  /** It has just been begun, so there is nothing to read. */
  isNew: boolean
  /** Somebody has written during this visit. */
  hasLocalInput: boolean
}

/**
 * What the chat shows. A copy is there at once. Without one, the words wait for the story that they end with, and are never
 * covered by an error.
 */
export function chatPhaseOf({ rows, isSettled, isKept, error, isNew, hasLocalInput }: ChatStanding): ChatPhase {
  const hasWords = rows.some(({ kind }) => kind !== 'welcome')
  const isOpen = isNew || hasLocalInput
  const isOver = isSettled || error !== null || isOpen
  if ((hasWords && isKept) || (rows.length > 0 && isOver)) return 'ready'
  if (!isOver) return 'loading'
  return error !== null && !isOpen ? 'error' : 'empty'
}
