import type { TurnResult } from '../api/chat-records'
import { runDetached } from '../requests/detached'
import type { ConversationCore } from './state'

/** A message has its answer, or can't get one any more. */
export interface TurnEnd {
  messageId: string
  medium: 'text' | 'voice'
  chatId: string
  outcome: 'answered' | 'failed'
  /** What reply or receipt says about stories, answers and points. Absent when the end was found later. */
  result?: Partial<TurnResult>
  /** Whether the same person still has the same chat open. */
  isCurrent(): boolean
}

export type TellTurnEnd = (end: Omit<TurnEnd, 'isCurrent'>) => void

/** Tells the page of each message, once, that its end can be read: whichever road has brought it, typed or spoken. */
export function createTurnEnds(core: ConversationCore): TellTurnEnd {
  const { state, options } = core
  const told = new Set<string>()

  return (end) => {
    if (state.isDisposed || told.has(end.messageId)) return
    told.add(end.messageId)
    const { storyCreateQuota, materialAssessment, creationAnswerState } = end.result ?? {}
    if (end.chatId === core.chatId()) {
      if (storyCreateQuota !== undefined) state.storyCreateQuota = storyCreateQuota
      if (materialAssessment) runDetached(() => options.onAssessment?.(materialAssessment))
      if (creationAnswerState) runDetached(() => options.onCreationAnswer?.(creationAnswerState))
    }
    const isCurrent = core.capture('owner', 'chat')
    runDetached(() => options.onTurnEnd?.({ ...end, isCurrent }))
  }
}
