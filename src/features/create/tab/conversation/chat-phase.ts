import type { ChatDisplayMessage } from '../../chat/messages/display-message'

export type ChatPhase = 'loading' | 'ready' | 'empty' | 'error'

/**
 * How far the open talk is known. It has just been begun, so there is nothing to read; or the phone's copy stands there; or it was
 * read, and stays so while it is read again.
 */
export type TalkStanding = 'unknown' | 'new' | 'kept' | 'read'

interface ShownTalk {
  rows: readonly ChatDisplayMessage[]
  standing: TalkStanding
  error: string | null
  /** Somebody has written during this visit. */
  hasLocalInput: boolean
}

/**
 * What the chat shows. A copy is there at once. Without one, the words wait for the story that they end with, and are never
 * covered by an error.
 */
export function chatPhaseOf({ rows, standing, error, hasLocalInput }: ShownTalk): ChatPhase {
  const isOpen = standing === 'new' || standing === 'read' || hasLocalInput
  const hasCopy = standing === 'kept' && rows.some(({ kind }) => kind !== 'welcome')
  if (hasCopy || (rows.length > 0 && (isOpen || error !== null))) return 'ready'
  if (isOpen) return 'empty'
  return error === null ? 'loading' : 'error'
}
