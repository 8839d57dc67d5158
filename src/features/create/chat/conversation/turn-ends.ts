import { runDetached } from '../requests/detached'
import type { TellTurnEnd } from './conversation-types'
import type { ConversationCore } from './state'

interface EndParts {
  /** The open chat has answered. */
  closeGap(): void
  /** An earlier chat of the talk has answered, which the history above doesn't show yet. */
  showAnswered(): Promise<unknown>
}

/** Tells the page once for each message, typed or spoken, that the end of its turn can be read. */
export function createTurnEnds(core: ConversationCore, { closeGap, showAnswered }: EndParts): TellTurnEnd {
  const { state, options } = core
  const told = new Set<string>()

  return (end) => {
    if (state.isDisposed || told.has(end.messageId)) return
    told.add(end.messageId)
    const { storyCreateQuota, materialAssessment } = end.result ?? {}
    if (end.chatId === core.chatId()) {
      closeGap()
      if (storyCreateQuota !== undefined) state.storyCreateQuota = storyCreateQuota
      if (materialAssessment) runDetached(() => options.onAssessment?.(materialAssessment))
    } else if (core.isInTalk(end.chatId)) runDetached(showAnswered)
    const isCurrent = core.capture('owner', 'chat')
    runDetached(() => options.onTurnEnd?.({ ...end, isCurrent }))
  }
}
