import { applyInviteDecision, decisionOf, type InterviewAnswerSession } from '../invitation/answer-session'
import { capabilityDecisionKind } from '../invitation/interview-failure'
import { exchangeInterviewInvite, isSupportedExchange, probeAnswerRecovery } from '../invitation/invitation-api'
import { resolveInterviewInvite } from '../invitation/resolve-invite'
import type { AnswerTarget } from './answer-core'

export interface OpenedInterview {
  session: InterviewAnswerSession
  /** Nothing when there is nothing to answer; the session then tells why. */
  target?: AnswerTarget
}

/**
 * Asks for the right to answer, and for the question. Gives null once nobody waits for it any more. An answer whose receipt
 * could never be found isn't taken at all.
 */
export async function openInvitation(
  session: InterviewAnswerSession,
  isCurrent: () => boolean,
): Promise<OpenedInterview | null> {
  const failed = (message: string): OpenedInterview => ({
    session: applyInviteDecision({ ...session, capabilityToken: null }, decisionOf('failed', message)),
  })

  const exchange = await exchangeInterviewInvite(session.inviteId)
  if (!isCurrent()) return null
  if (!exchange.ok) {
    const closed = capabilityDecisionKind(exchange.kind)
    return closed
      ? { session: applyInviteDecision(session, decisionOf(closed, exchange.message)) }
      : failed(exchange.message)
  }

  const { invitationId, interviewId, token } = exchange.data
  const hasReceipts = isSupportedExchange(exchange.data) && (await probeAnswerRecovery(invitationId, interviewId))
  if (!isCurrent()) return null
  if (!hasReceipts) return failed('当前环境无法核验提交回执，请在浏览器中重新打开邀请')

  const invite = await resolveInterviewInvite({ inviteId: session.inviteId })
  if (!isCurrent()) return null
  const question = invite.ok ? invite.data.interview.questions[0] : undefined
  if (!question) return failed('采访问题暂不可用，请返回邀请页重试')
  const { questionId, prompt } = question
  const open = applyInviteDecision(session, { kind: 'ready', interviewId, capabilityToken: token })
  return {
    session: { ...open, messages: [{ role: 'agent', text: prompt }] },
    target: { invitationId, questionId },
  }
}
