/*
 * Holds one invited person's answering as immutable records, with pure functions that lead from
 * one record to the next. A session starts as ready, moves to chatting once authorization is
 * confirmed, to submitting when an answer is taken, and then wherever the decision handed to it
 * leads. Without the confirmation it can't reach complete, and a closed phase stops both
 * confirming and submitting.
 */
import { CLOSED_TEXTS, type ClosedKind } from './interview-failure'

export type AnswerPhase = 'ready' | 'chatting' | 'submitting' | 'complete' | 'unknown' | 'failed' | ClosedKind

/** What is known of an invitation, or of an answer to it. */
export type InviteDecision =
  | { kind: 'ready'; interviewId: string; capabilityToken?: string }
  | { kind: ClosedKind | 'unknown' | 'failed'; message?: string }
  | { kind: 'complete'; interviewId: string; answerId: string }

export interface AnswerMessage {
  /** "agent" asks, "me" answers. */
  role: 'agent' | 'me'
  text: string
}

/** One invited person's answering. Every change gives a new record. */
export interface InterviewAnswerSession {
  /** The id in the link. */
  readonly inviteId: string
  readonly interviewId: string | null
  readonly answerId: string | null
  readonly phase: AnswerPhase
  readonly authorizationConfirmed: boolean
  readonly draftText: string
  readonly messages: readonly AnswerMessage[]
  /** The line above the talk. */
  readonly message: string | null
  /** The right to answer. It lives here only, and is never stored. */
  readonly capabilityToken: string | null
}

type Session = InterviewAnswerSession

export const decisionOf = (kind: ClosedKind | 'unknown' | 'failed', message?: string): InviteDecision => ({
  kind,
  message,
})

export const createAnswerSession = (inviteId: string): Session => ({
  inviteId,
  interviewId: null,
  answerId: null,
  phase: 'ready',
  authorizationConfirmed: false,
  draftText: '',
  messages: [],
  message: null,
  capabilityToken: null,
})

export const isClosedPhase = (phase: AnswerPhase): phase is ClosedKind => phase in CLOSED_TEXTS

export const confirmAuthorization = (session: Session): Session =>
  isClosedPhase(session.phase) ? session : { ...session, phase: 'chatting', authorizationConfirmed: true }

/**
 * The checks run in order: closed, authorization, content. A refused submit copies the old record,
 * so the draft text stays for another try. An accepted one empties the draft and moves the trimmed
 * text into the talk.
 */
export function beginAnswerSubmit(session: Session, text = session.draftText, mediaId?: string): Session {
  if (isClosedPhase(session.phase)) return session
  if (!session.authorizationConfirmed) return { ...session, phase: 'failed', message: '未确认授权，无法提交' }
  const answer = text.trim()
  if (!answer && !mediaId) return { ...session, phase: 'failed', message: '请先回答问题' }
  // With a mediaId and a blank text the phase still becomes submitting, but no empty line is added
  // to the talk.
  const messages = answer ? [...session.messages, { role: 'me' as const, text: answer }] : session.messages
  return { ...session, phase: 'submitting', draftText: '', messages, message: null }
}

export function applyInviteDecision(session: Session, decision: InviteDecision): Session {
  switch (decision.kind) {
    case 'ready': {
      const phase = session.authorizationConfirmed ? 'chatting' : 'ready'
      // A decision without a token keeps the one already held, so reading the invitation again
      // doesn't take away the right to answer.
      const capabilityToken = decision.capabilityToken || session.capabilityToken
      return { ...session, phase, interviewId: decision.interviewId, capabilityToken, message: null }
    }
    case 'complete': {
      if (!session.authorizationConfirmed) return { ...session, phase: 'failed', message: '未确认授权，无法完成' }
      const { interviewId, answerId } = decision
      return { ...session, phase: 'complete', interviewId, answerId, message: null }
    }
    case 'unknown':
      return { ...session, phase: 'unknown', message: decision.message || '结果未知，请回查' }
    case 'failed':
      return { ...session, phase: 'failed', message: decision.message || '提交失败，请重试' }
    default: {
      const { kind, message } = decision
      // Only the closed kinds are left here. The token is dropped with them, while unknown and
      // failed keep it.
      return { ...session, phase: kind, message: message || CLOSED_TEXTS[kind], capabilityToken: null }
    }
  }
}

export const isSessionComplete = ({ phase, interviewId, answerId, authorizationConfirmed }: Session): boolean =>
  phase === 'complete' && Boolean(interviewId && answerId) && authorizationConfirmed
