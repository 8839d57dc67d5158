/*
 * Carries an answer from its draft to the server and settles the draft by what came back. A submit
 * locks the draft with its pending submission and sends it; when the outcome is in doubt, the
 * interview is read and its answer compared with what was sent. Only a matching answer or a
 * refusal unlocks the draft; until then a check may be repeated, but submit does nothing. Since
 * the user may move on or sign out during an await, the target is tested again before an answer is
 * accepted.
 */
import { isOutcomeUnknown } from '@/api/api-client-error'
import { tellFailure } from '@/features/account/tell-failure'
import { titleInMarks } from '@/lib/work-title'
import { interviewErrorCode, interviewErrorStatus } from '../invitation/interview-failure'
import { forgetDraft } from './kept-answers'
import { isSelfAnswerReceipt, refusalText, type SelfAnswerDraft } from './self-answer-draft'
import type { SelfAnswer, SelfAnswerSubmission } from './self-answer-records'
import type { SelfAnswersClient } from './self-answers-client'
import { isAccessLost, type SelfInterviewCore } from './self-interview-core'

/** Told to who has gone on before anybody knows whether their answer has arrived. */
const TO_BE_CONFIRMED = '提交结果待确认，请重新进入核对'

/** The question that an answer belongs to. */
interface Target {
  interviewId: string
  questionId: string
  title: string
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
    const { interviewId, title } = interview
    const isSameScope = core.capture()
    return {
      interviewId,
      questionId,
      title,
      draft,
      // Compares the draft object itself, so a new draft for the same question makes the old
      // target out of date.
      isCurrent: () => isSameScope() && core.draftOf(interviewId, questionId) === draft,
    }
  }

  // The job must handle its own errors, for a rejection would leave the draft busy. Its outcome is
  // returned even when the target is no longer current, but the draft's busy mark is then left as
  // it is.
  async function work<T>({ draft, isCurrent }: Target, deed: 'submit' | 'check', job: () => Promise<T>): Promise<T> {
    draft.busy = deed
    core.changed()
    const outcome = await job()
    if (!isCurrent()) return outcome
    draft.busy = false
    core.changed()
    return outcome
  }

  async function submit(): Promise<void> {
    const target = findTarget()
    if (!target) return
    const { draft, questionId, title } = target
    const question = core.view().interview?.questions.find((one) => one.questionId === questionId)
    const text = draft.text.trim()
    if (!question?.canAnswer || draft.busy || draft.pending || !draft.confirmed || !text) return
    if (!core.isSignedIn()) return core.reset()
    const submission = { text, authorizationConfirmed: true, expectedAnswerRevision: draft.revision } as const
    // Set before the first await, so a second tap finds the draft locked. It is also what a later
    // check compares the server's answer with.
    draft.pending = submission
    draft.message = ''
    await tellFailure(titleInMarks(title || '采访记录'), deliver(target, submission), () => isOnScreen(target))
  }

  /** Its question says what became of the answer, or the page why there is no question any more. */
  function isOnScreen({ interviewId, questionId }: Target): boolean {
    const { interview, activeQuestionId, error } = core.view()
    return error !== '' || (interview?.interviewId === interviewId && activeQuestionId === questionId)
  }

  /** Gives what went wrong, if anything did. */
  async function deliver(target: Target, submission: SelfAnswerSubmission): Promise<string | undefined> {
    const problem = await work(target, 'submit', () => send(target, submission))
    // This does nothing once send has settled the draft, because pending is null by then.
    await verify(target)
    if (problem !== TO_BE_CONFIRMED) return problem
    // The page looks by itself, but not once it was left.
    const hasArrived = !target.draft.pending || (!target.isCurrent() && (await findOwn(target, submission)))
    return hasArrived ? undefined : problem
  }

  async function send(target: Target, submission: SelfAnswerSubmission): Promise<string | undefined> {
    const { interviewId, questionId, draft, isCurrent } = target
    function doubt(): string {
      draft.message = '提交结果待确认，正在核对这一题的回答。'
      return TO_BE_CONFIRMED
    }
    try {
      const answer = await client.submit(interviewId, questionId, submission)
      if (!isSelfAnswerReceipt(answer, submission)) return doubt()
      if (isCurrent()) accept(target, answer)
    } catch (error) {
      if (isOutcomeUnknown(error)) return doubt()
      const code = interviewErrorCode(error)
      // Phones send a request again by themselves when its connection breaks. The second one is refused because of the first.
      const own = code === 'version_conflict' ? await findOwn(target, submission) : undefined
      // Finding our own answer on the server turns the conflict into a success, also for a target
      // that was left, where only the draft isn't updated.
      if (own) return void (isCurrent() && accept(target, own))
      const refusal = refusalText(code)
      if (!isCurrent()) return refusal
      settle(draft, refusal)
      const status = interviewErrorStatus(error) ?? 0
      if (isAccessLost(status)) core.loseAccess(status, interviewId)
      return refusal
    }
    return undefined
  }

  function accept({ interviewId, questionId, draft }: Target, answer: SelfAnswer): void {
    forgetDraft(interviewId, questionId)
    core.memory.remember(answer)
    draft.text = answer.text ?? ''
    // The next submit expects the revision the server has just given: an answer returned with
    // revision 1 makes expectedAnswerRevision 1.
    settle(draft, '这一题的回答已提交。', answer.revision)
    const { interview } = core.view()
    if (interview?.interviewId === interviewId) core.showInterview(interview)
  }

  async function findOwn({ interviewId, questionId }: Target, submission: SelfAnswerSubmission) {
    // A failed read counts the same as no match, so callers stay in doubt or report the refusal
    // instead of a success.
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
    // The target may have been left during the read, so it is tested before anything is changed.
    if (!isCurrent()) return
    const question = questions.find((one) => one.questionId === questionId)
    const answer = question?.answer
    // Without a match pending stays set, so the draft remains locked and can be checked again.
    if (isSelfAnswerReceipt(answer, pending)) {
      forgetDraft(interviewId, questionId)
      settle(draft, '已核对，这一题的回答已提交。', answer.revision)
    } else draft.message = '尚未确认本次提交结果，请继续核对；不会自动再次提交。'
    // An answer found on the server is remembered even when it isn't the one that was sent.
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

/**
 * Ends a submission, whether it was accepted or refused, and so unlocks the draft. Clearing
 * confirmed makes each new submit need a fresh confirmation, and without a given revision the old
 * one stays.
 */
function settle(draft: SelfAnswerDraft, message: string, revision = draft.revision): void {
  draft.pending = null
  draft.confirmed = false
  draft.revision = revision
  draft.message = message
}
