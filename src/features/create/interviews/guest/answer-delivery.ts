import { isOutcomeUnknown } from '@/api/api-client-error'
import { serverNowMs } from '@/platform/clock'
import { openPage } from '@/platform/page-host'
import { encodeQuery } from '@/lib/query'
import { readUntil } from '@/lib/read-until'
import type { Failure } from '@/lib/result'
import type { AnswerReceipt } from '../invitation/answer-receipt'
import { answerRecoveryStore, type AnswerRecoveryRecord } from '../invitation/answer-recovery'
import { applyInviteDecision, beginAnswerSubmit, decisionOf } from '../invitation/answer-session'
import { capabilityDecisionKind, type InterviewResult } from '../invitation/interview-failure'
import { exchangeInterviewInvite, fetchAnswerReceipt, submitInviteAnswer } from '../invitation/invitation-api'
import type { AnswerCore } from './answer-core'
import { createAnswerRequestId } from './answer-request-id'

const REFUSED = '原回答未提交，请核对回答内容后重试'
const WORDLESS = '上次的回答没有提交，请重新填写'
const CLOSED = '原回答未提交，采访授权已失效，请重新打开邀请'
const USED_BY_ANOTHER = '邀请已使用，你的回答没有提交。可以复制下来，直接发给邀请你的人'

type SentAnswer = AnswerRecoveryRecord & { text: string }

interface AnswerPage {
  /** Asks for the question and the right to answer it, once more. */
  reopen(draftText: string): Promise<void>
  /** What was written, for the next visit. */
  keepDraft(text: string): void
  /** The next visit begins anew. */
  forgetVisit(): void
}

export function answerCompleteUrl(answer: AnswerRecoveryRecord, answerId: string): string {
  const { inviteId, interviewId, requestId, invitationId, questionId } = answer
  const place = { inviteId, answerId, interviewId, complete: '1', materialBound: '0' }
  return `/pages/h5/h5-complete?${encodeQuery({ ...place, requestId, invitationId, questionId })}`
}

/**
 * Brings an answer to its author. It is written down before it leaves; from then on the page asks what became of it, and sends
 * it again only when it is told to, under the same id. So there is never a second one.
 */
export function createAnswerDelivery(core: AnswerCore, page: AnswerPage) {
  const { state } = core

  const canWork = (): boolean => core.capture()() && !state.isLoading && !state.isBusy

  async function submit(): Promise<void> {
    const { session, sent } = state
    if (!canWork() || !core.target) return
    if (sent) return verify()
    const { inviteId, interviewId, capabilityToken } = session
    const text = session.draftText.trim()
    if (!text || !interviewId || !capabilityToken) return
    const { ownerScope, serviceScope } = core.scope()
    const answer: SentAnswer = {
      version: 1,
      inviteId,
      interviewId,
      ...core.target,
      requestId: createAnswerRequestId(),
      ownerScope,
      serviceScope,
      createdAt: Date.now(),
      serverCreatedAt: serverNowMs(),
      text,
    }
    await work(
      async (isCurrent) => {
        await answerRecoveryStore.write(answer, core.scope())
        if (!isCurrent()) return
        state.sent = answer
        page.keepDraft('')
        core.show(beginAnswerSubmit(session, text))
        const outcome = await submitInviteAnswer(answer, capabilityToken)
        const receipt = outcome.ok || !isCurrent() ? outcome : await askAfterRefusal(answer, outcome)
        if (isCurrent()) await settle(answer, receipt, '回答提交结果待核验，请查询原回答', isCurrent)
      },
      () =>
        state.sent
          ? core.tell('unknown', '回答提交结果待核验')
          : core.tell('failed', '无法保存回答恢复信息，本次未提交，请稍后重试'),
    )
  }

  /** Asks what became of the answer; with `mayResend` it is sent again when the server knows nothing of it. */
  async function verify({ mayResend = false } = {}): Promise<void> {
    const { sent } = state
    if (!sent || !canWork()) return
    await work(
      async (isCurrent) => {
        const { text } = sent
        const known = await (text === undefined ? askWithoutWords(sent) : fetchAnswerReceipt(sent))
        const mustSend = !known.ok && mayResend && text !== undefined && isCurrent()
        const receipt = mustSend ? await resend({ ...sent, text }, known, isCurrent) : known
        const pending = '原回答结果仍待核验，可继续查询；重试只会处理同一条回答'
        if (isCurrent()) await settle(sent, receipt, pending, isCurrent)
      },
      () => core.tell('unknown', '暂时无法保存核验结果，请稍后重试'),
    )
  }

  async function work(job: (isCurrent: () => boolean) => Promise<void>, onFailure: () => void): Promise<void> {
    const isCurrent = core.capture()
    state.isBusy = true
    try {
      await job(isCurrent)
    } catch {
      if (isCurrent()) onFailure()
    } finally {
      state.isBusy = false
    }
  }

  /** The right to answer is gone after a reload, and the server takes nothing without one. */
  async function resend(answer: SentAnswer, known: InterviewResult<AnswerReceipt>, isCurrent: () => boolean) {
    let { capabilityToken } = state.session
    if (!capabilityToken) {
      const exchange = await exchangeInterviewInvite(answer.inviteId)
      if (!isCurrent()) return known
      if (!exchange.ok) return askAfterRefusal(answer, exchange)
      if (exchange.data.invitationId === answer.invitationId) capabilityToken = exchange.data.token
    }
    const sending = await submitInviteAnswer(answer, capabilityToken)
    return sending.ok ? sending : askAfterRefusal(answer, sending)
  }

  async function settle(
    answer: AnswerRecoveryRecord,
    receipt: InterviewResult<AnswerReceipt>,
    pending: string,
    isCurrent: () => boolean,
  ): Promise<void> {
    if (!receipt.ok) {
      if (!answer.receipt) return core.tell('unknown', pending)
      return core.show({ ...state.session, message: unseenResultText(receipt) })
    }
    if (receipt.data.status === 'rejected') return takeBack(answer, receipt.data.errorCode, isCurrent)
    const { interviewId, answerId } = receipt.data
    const confirmed = answer.receipt ? answer : await answerRecoveryStore.confirm(answer, receipt.data, core.scope())
    if (!isCurrent()) return
    state.sent = confirmed
    core.show(applyInviteDecision(state.session, { kind: 'complete', interviewId, answerId }))
    if (!core.isVisible) return page.forgetVisit()
    const outcome = await openPage(answerCompleteUrl(answer, answerId))
    if (outcome.ok || !isCurrent()) return
    core.show({ ...state.session, message: '回答已提交，暂时无法打开结果页，请再次查看提交结果' })
  }

  async function takeBack(answer: AnswerRecoveryRecord, errorCode: string, isCurrent: () => boolean): Promise<void> {
    if (answer.text) page.keepDraft(answer.text)
    await answerRecoveryStore.clear(answer.inviteId, answer.requestId, core.scope())
    if (!isCurrent()) return
    state.sent = null
    const draftText = answer.text ?? ''
    const closed = capabilityDecisionKind(errorCode)
    if (closed) {
      const messages = state.session.messages.filter(({ role }) => role === 'agent')
      const decision = decisionOf(closed, closed === 'exhausted' ? USED_BY_ANOTHER : CLOSED)
      return core.show(applyInviteDecision({ ...state.session, messages, draftText }, decision))
    }
    await page.reopen(draftText)
    if (isCurrent() && core.target) core.tell('failed', draftText ? REFUSED : WORDLESS)
  }

  return { submit, verify }
}

const isUnheardOf = (asking: InterviewResult<AnswerReceipt>): boolean => !asking.ok && asking.status === 404

/** The server may need a moment until it knows its own receipt. */
const findReceipt = (answer: AnswerRecoveryRecord): Promise<InterviewResult<AnswerReceipt>> =>
  readUntil(
    () => fetchAnswerReceipt(answer),
    (asking) => !isUnheardOf(asking),
  )

/**
 * When the answer is refused and the server has no receipt, there never will be one. A used invitation may have been used by this
 * very answer, since phones send a request again by themselves.
 */
async function askAfterRefusal(
  answer: AnswerRecoveryRecord,
  refusal: Failure<string>,
): Promise<InterviewResult<AnswerReceipt>> {
  const isUsed = capabilityDecisionKind(refusal.kind) === 'exhausted'
  const asking = await (isUsed ? findReceipt(answer) : fetchAnswerReceipt(answer))
  return !isOutcomeUnknown(refusal) && isUnheardOf(asking) ? neverFiled(answer, refusal.kind) : asking
}

/** An answer whose words are gone can't be sent again. So one that the server doesn't know has never arrived, and never will. */
async function askWithoutWords(answer: AnswerRecoveryRecord): Promise<InterviewResult<AnswerReceipt>> {
  if (answer.receipt) return fetchAnswerReceipt(answer)
  const asking = await findReceipt(answer)
  return isUnheardOf(asking) ? neverFiled(answer, 'answer_not_received') : asking
}

function neverFiled(answer: AnswerRecoveryRecord, errorCode: string): InterviewResult<AnswerReceipt> {
  const { requestId: clientRequestId, invitationId, interviewId, questionId } = answer
  const target = { clientRequestId, invitationId, interviewId, questionId }
  return { ok: true, data: { ...target, status: 'rejected', errorCode } }
}

/** Why the result of a filed answer can't be shown just now. */
const unseenResultText = ({ kind }: Failure<string>): string =>
  kind === 'network_error' || kind === 'timeout'
    ? '网络不可用，请检查网络后再查看提交结果'
    : '暂时无法查看提交结果，请稍后重试'
