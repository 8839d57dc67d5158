import type { SelfAnswer, SelfAnswerSubmission, SelfInterviewQuestion } from './self-answer-records'

export interface SelfAnswerDraft {
  text: string
  /** The author has ticked that the answer is their own. */
  confirmed: boolean
  /** Of the answer that the draft is based on; 0 when there was none. */
  revision: number
  /** What the server is asked. */
  busy: false | 'submit' | 'check'
  message: string
  /** What was sent, as long as nobody knows whether it has arrived. */
  pending: SelfAnswerSubmission | null
}

export const createDraft = (answer: SelfAnswer | null): SelfAnswerDraft => ({
  text: answer?.isSelf ? (answer.text ?? '') : '',
  confirmed: false,
  revision: answer?.revision ?? 0,
  busy: false,
  message: '',
  pending: null,
})

const LOOK_AGAIN = '已读取最新回答，请核对后重新确认提交。'

/** What was typed stays, but has to be confirmed anew once there is another answer than the one it was based on. */
export function followAnswer(draft: SelfAnswerDraft, { answer, canAnswer }: SelfInterviewQuestion): void {
  if (draft.pending) return
  const revision = answer?.revision ?? 0
  if (draft.revision !== revision) {
    draft.revision = revision
    draft.confirmed = false
    draft.message = LOOK_AGAIN
  }
  if (!canAnswer && draft.message === LOOK_AGAIN) draft.message = ''
}

/** The answer is the one that was sent, and nothing else. */
export const isSelfAnswerReceipt = (
  answer: SelfAnswer | null | undefined,
  { text, expectedAnswerRevision }: SelfAnswerSubmission,
): answer is SelfAnswer =>
  answer?.isSelf === true &&
  answer.authorizationConfirmed &&
  answer.revision === expectedAnswerRevision + 1 &&
  answer.text === text &&
  answer.mediaId === null

const REFUSALS = new Map([
  ['version_conflict', '回答已更新，请读取最新回答后核对并重新确认。'],
  ['answer_subject_conflict', '这道题已有其他回答，不能覆盖。'],
])

export const refusalText = (code = ''): string => REFUSALS.get(code) ?? '本次未能提交，请核对采访状态与回答后重试。'
