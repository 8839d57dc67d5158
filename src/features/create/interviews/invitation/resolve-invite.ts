/*
 * Turns the id in an invitation link into an interview to show and a decision on whether it may be
 * answered. A sample, when asked for, is given without a request; otherwise the server's invite
 * state is mapped to a decision. An invitation closed by an error code also comes back as ok with
 * a decision, so callers see a failure only when the code is none of the closing ones.
 */
import type { InterviewQuestion } from '../interview-records'
import { decisionOf, type InviteDecision } from './answer-session'
import { capabilityDecisionKind, CLOSED_TEXTS, type InterviewResult } from './interview-failure'
import { fetchInterviewInvite } from './invitation-api'

export interface ResolvedInterviewInvite {
  interview: { interviewId: string; title: string; questions: InterviewQuestion[]; state: string }
  decision: InviteDecision
}

export interface InviteQuestion {
  inviteId: string
  /** Show a sample invitation, or one that was closed in this way, without asking the server. */
  visualSeed?: boolean
  simulate?: string
}

const SAMPLE = {
  interviewId: 'sample-interview',
  title: '外婆的红雨伞',
  questions: [
    { questionId: 'sample-1', prompt: '那把红雨伞，最早是从哪里来的？' },
    { questionId: 'sample-2', prompt: '下雨天她来接你的时候，会说些什么？' },
  ],
  state: 'open',
}

/** Reads an invitation and tells whether it may be answered. */
export async function resolveInterviewInvite(
  question: InviteQuestion,
): Promise<InterviewResult<ResolvedInterviewInvite>> {
  const sample = resolveSample(question)
  if (sample) return { ok: true, data: sample }

  const result = await fetchInterviewInvite(question.inviteId)
  if (result.ok) {
    const { interview, inviteState } = result.data
    return { ok: true, data: { interview, decision: decide(inviteState, interview.interviewId) } }
  }
  const closed = capabilityDecisionKind(result.kind)
  if (!closed) return result
  // The error brought no interview, so the invitation's id stands in for the interview's, and
  // there are no questions.
  const interview = { interviewId: question.inviteId, title: '', questions: [], state: closed }
  return { ok: true, data: { interview, decision: decisionOf(closed, result.message) } }
}

function resolveSample({ simulate, visualSeed }: InviteQuestion): ResolvedInterviewInvite | null {
  // These two win over visualSeed. Any other value of simulate is ignored.
  if (simulate === 'expired' || simulate === 'revoked') {
    const interview = { ...SAMPLE, questions: [], state: simulate }
    return { interview, decision: decisionOf(simulate, CLOSED_TEXTS[simulate]) }
  }
  return visualSeed ? { interview: SAMPLE, decision: { kind: 'ready', interviewId: SAMPLE.interviewId } } : null
}

function decide(inviteState: string, interviewId: string): InviteDecision {
  if (inviteState === 'active') return { kind: 'ready', interviewId }
  if (inviteState === 'expired' || inviteState === 'revoked') {
    return decisionOf(inviteState, CLOSED_TEXTS[inviteState])
  }
  // Every other state lands here, an unknown one included, so only active opens the invitation.
  return decisionOf('exhausted', '邀请已使用，无法再次回答')
}
