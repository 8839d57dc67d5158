import type { ChatDisplayMessage } from '../../chat/messages/display-message'

export type ChatPhase = 'loading' | 'ready' | 'empty' | 'error'

interface ChatStanding {
  rows: readonly ChatDisplayMessage[]
  /** The restore has ended, well or not. */
  isSettled: boolean
  error: string | null
  /** Somebody has written during this visit. */
  hasLocalInput: boolean
}

/** What the chat shows. Words that can be read are never covered by an error or a skeleton. */
export function chatPhaseOf({ rows, isSettled, error, hasLocalInput }: ChatStanding): ChatPhase {
  const hasWords = rows.some(({ kind }) => kind !== 'welcome')
  const isOver = isSettled || error !== null || hasLocalInput
  if (hasWords || (rows.length > 0 && isOver)) return 'ready'
  if (!isOver) return 'loading'
  return error !== null && !hasLocalInput ? 'error' : 'empty'
}
