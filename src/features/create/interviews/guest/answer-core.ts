import { shallowReactive } from 'vue'
import type { AnswerRecoveryRecord } from '../invitation/answer-recovery'
import {
  applyInviteDecision,
  createAnswerSession,
  decisionOf,
  type InterviewAnswerSession,
} from '../invitation/answer-session'
import { captureInterviewScope, type InterviewScope } from '../invitation/interview-scope'

/** What an answer is filed under. */
export interface AnswerTarget {
  invitationId: string
  questionId: string
}

export type AnswerCore = ReturnType<typeof createAnswerCore>

/** What the modules of the answer page share. */
export function createAnswerCore() {
  const state = shallowReactive({
    session: createAnswerSession(''),
    isLoading: true,
    /** An answer is on its way, or asked after. */
    isBusy: false,
    /** The answer that was sent, as it stands in storage. No other one may be written. */
    sent: null as AnswerRecoveryRecord | null,
  })
  let scope = captureInterviewScope()
  let epoch = 0

  return {
    state,
    /** Nothing until there is a question that may be answered. */
    target: undefined as AnswerTarget | undefined,
    isVisible: true,
    /** Answers that are under way no longer count. */
    endWork: (): void => void (epoch += 1),
    /** Who answers from now on. */
    enterScope: (): void => void (scope = captureInterviewScope()),
    scope: (): InterviewScope => scope,
    capture(): () => boolean {
      const own = epoch
      return () => own === epoch && scope.current()
    },
    show: (session: InterviewAnswerSession): void => void (state.session = session),
    tell: (kind: 'unknown' | 'failed', message: string): void =>
      void (state.session = applyInviteDecision(state.session, decisionOf(kind, message))),
  }
}
