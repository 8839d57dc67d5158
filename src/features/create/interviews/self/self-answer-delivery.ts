import { isOutcomeUnknown } from '@/api/api-client-error'
import { interviewErrorCode, interviewErrorStatus } from '../invitation/interview-failure'
import { forgetDraft } from './kept-answers'
import { isSelfAnswerReceipt, refusalText, type SelfAnswerDraft } from './self-answer-draft'
import type { SelfAnswer, SelfAnswerSubmission } from './self-answer-records'
import type { SelfAnswersClient } from './self-answers-client'
import { isAccessLost, type SelfInterviewCore } from './self-interview-core'

/** The question that an answer belongs to. */
interface Target {
  interviewId: string
  questionId: string
  draft: SelfAnswerDraft
  isCurrent(): boolean
}

/**
 * Sends answers, each of them once: when nobody knows whether one has arrived, its draft stays locked, and the server is asked
 * which answer it has.
 */
export function createSelfAnswerDelivery(core: SelfInterviewCore, client: SelfAnswersClient) {
  function findTarget(): Target | undefined {
    const { interview, activeQuestionId: questionId } = core.view()
    const draft = interview && core.draftOf(interview.interviewId, questionId)
    if (!draft) return undefined
    const { interviewId } = interview
    const isSameScope = core.capture()
    return {
      interviewId,
      questionId,
      draft,
      isCurrent: () => isSameScope() && core.draftOf(interviewId, questionId) === draft,
    }
  }

  async function work({ draft, isCurrent }: Target, deed: 'submit' | 'check', job: () => Promise<void>): Promise<void> {
    draft.busy = deed
    core.changed()
    await job()
    if (!isCurrent()) return
    draft.busy = false
    core.changed()
  }

  async function submit(): Promise<void> {
    const target = findTarget()
    if (!target) return
    const { draft, questionId } = target
    const question = core.view().interview?.questions.find((one) => one.questionId === questionId)
    const text = draft.text.trim()
    if (!question?.canAnswer || draft.busy || draft.pending || !draft.confirmed || !text) return
    if (!core.isSignedIn()) return core.reset()
    const submission = { text, authorizationConfirmed: true, expectedAnswerRevision: draft.revision } as const
    draft.pending = submission
    draft.message = ''
    await work(target, 'submit', () => send(target, submission))
    await verify(target)
  }

  async function send(target: Target, submission: SelfAnswerSubmission): Promise<void> {
    const { interviewId, questionId, draft, isCurrent } = target
    const doubt = (): void => void (draft.message = '提交结果待确认，正在核对这一题的回答。')
    try {
      const answer = await client.submit(interviewId, questionId, submission)
      if (!isCurrent()) return
      if (isSelfAnswerReceipt(answer, submission)) accept(target, answer)
      else doubt()
    } catch (error) {
      if (!isCurrent()) return
      if (isOutcomeUnknown(error)) return doubt()
      const code = interviewErrorCode(error)
      // Phones send a request again by themselves when its connection breaks. The second one is refused because of the first.
      const own = code === 'version_conflict' ? await findOwn(target, submission) : undefined
      if (!isCurrent()) return
      if (own) return accept(target, own)
      settle(draft, refusalText(code))
      const status = interviewErrorStatus(error) ?? 0
      if (isAccessLost(status)) core.loseAccess(status, interviewId)
    }
  }

  function accept({ interviewId, questionId, draft }: Target, answer: SelfAnswer): void {
    forgetDraft(interviewId, questionId)
    core.memory.remember(answer)
    draft.text = answer.text ?? ''
    settle(draft, '这一题的回答已提交。', answer.revision)
    const { interview } = core.view()
    if (interview?.interviewId === interviewId) core.showInterview(interview)
  }

  async function findOwn({ interviewId, questionId }: Target, submission: SelfAnswerSubmission) {
    const interview = await client.read(interviewId).catch(() => undefined)
    const answer = interview?.questions.find((one) => one.questionId === questionId)?.answer
    return isSelfAnswerReceipt(answer, submission) ? answer : undefined
  }

  async function verify(target: Target): Promise<void> {
    const { interviewId, draft, isCurrent } = target
    const { pending } = draft
    if (!isCurrent() || !pending || draft.busy) return
    await work(target, 'check', async () => {
      try {
        await compare(target, pending)
      } catch (error) {
        if (!isCurrent()) return
        const status = interviewErrorStatus(error) ?? 0
        if (isAccessLost(status)) core.loseAccess(status, interviewId)
        else draft.message = '提交结果待确认，网络恢复后请核对结果。'
      }
    })
  }

  async function compare(target: Target, pending: SelfAnswerSubmission): Promise<void> {
    const { interviewId, questionId, draft, isCurrent } = target
    const { questions } = await client.read(interviewId)
    if (!isCurrent()) return
    const question = questions.find((one) => one.questionId === questionId)
    const answer = question?.answer
    if (isSelfAnswerReceipt(answer, pending)) {
      forgetDraft(interviewId, questionId)
      settle(draft, '已核对，这一题的回答已提交。', answer.revision)
    } else draft.message = '尚未确认本次提交结果，请继续核对；不会自动再次提交。'
    if (answer) core.memory.remember(answer)
    const { interview } = core.view()
    if (!question || interview?.interviewId !== interviewId) return
    // The others stay as they are read: this one alone was asked after.
    const shown = interview.questions.map((one) => (one.questionId === questionId ? question : one))
    core.showInterview({ ...interview, questions: shown })
  }

  return {
    submit,
    async check(): Promise<void> {
      const target = findTarget()
      if (target) await verify(target)
    },
  }
}

function settle(draft: SelfAnswerDraft, message: string, revision = draft.revision): void {
  draft.pending = null
  draft.confirmed = false
  draft.revision = revision
  draft.message = message
}
