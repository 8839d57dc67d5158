/*
 * Follows one tap on follow, befriend or accept from 'idle' through 'submitting' to an outcome.
 * `beginRelationAction` must come first, and the page has to keep the state it returns, because
 * the settle functions ignore an action that isn't 'submitting'. An answer confirms only if the
 * server says so and names the expected state; any other successful answer ends as 'unknown' and
 * may be retried. Each step returns a state and leaves the given one as it was.
 */
import { chineseTextOr } from '@/lib/chinese-text'
import type { RelationshipFailure, RelationshipResult } from './relationship-failure'

export type RelationKind = 'follow' | 'friend-request' | 'friend-accept'

export type RelationPhase =
  | 'idle'
  | 'submitting'
  | 'following'
  | 'pending'
  | 'accepted'
  /** Refused because of a block, of privacy, or because it is the user's own account. */
  | 'blocked'
  /** Nobody knows whether the server has done it. */
  | 'unknown'
  | 'rejected'

/** What a page does with one relation to one user. */
export interface RelationAction {
  kind: RelationKind
  /** A user, or for "friend-accept" a request. */
  subjectId: string
  phase: RelationPhase
  /**
   * Counts the begun submissions. A refused tap doesn't raise it.
   */
  attempt: number
  /**
   * For 'follow' this holds the relationship id, for the other two kinds the request id. It is
   * null until an answer brings one.
   */
  serverRequestId: string | null
  /**
   * A hint for the page. `beginRelationAction` doesn't read it, so an action with false here can
   * still be begun again unless it is running or confirmed.
   */
  retryable: boolean
  message: string | null
}

interface RelationAnswer {
  serverConfirmed: boolean
  state: string
  relationshipId?: string
  requestId?: string
}
export type RelationResult = RelationshipResult<RelationAnswer>

export function initialRelationAction({ kind, subjectId }: Pick<RelationAction, 'kind' | 'subjectId'>): RelationAction {
  return { kind, subjectId, phase: 'idle', attempt: 0, serverRequestId: null, retryable: false, message: null }
}

/**
 * Phases from which no new request may start. 'unknown', 'blocked' and 'rejected' are left out, so
 * those can be tried again.
 */
const CONFIRMED: readonly RelationPhase[] = ['following', 'pending', 'accepted']

/** Refuses a second tap, and a request for what the server has confirmed already. */
export function beginRelationAction(
  action: RelationAction,
):
  | { ok: true; state: RelationAction }
  | { ok: false; reasonCode: 'duplicate_click' | 'already_confirmed'; state: RelationAction } {
  if (action.phase === 'submitting') return { ok: false, reasonCode: 'duplicate_click', state: action }
  if (CONFIRMED.includes(action.phase)) return { ok: false, reasonCode: 'already_confirmed', state: action }
  // Clears the message and the hint of the last attempt, so that an old failure isn't shown while
  // the new request runs.
  const state = {
    ...action,
    phase: 'submitting' as const,
    attempt: action.attempt + 1,
    retryable: false,
    message: null,
  }
  return { ok: true, state }
}

export function settleFollowAction(action: RelationAction, result: RelationResult): RelationAction {
  return settle(action, result, {
    kind: 'follow',
    confirmed: 'following',
    id: 'relationshipId',
    doubt: '关注结果缺少服务端确认',
  })
}

export function settleFriendRequestAction(action: RelationAction, result: RelationResult): RelationAction {
  return settle(action, result, {
    kind: 'friend-request',
    confirmed: 'pending',
    id: 'requestId',
    doubt: '好友申请结果缺少服务端确认',
  })
}

export function settleFriendAcceptAction(action: RelationAction, result: RelationResult): RelationAction {
  return settle(action, result, {
    kind: 'friend-accept',
    confirmed: 'accepted',
    id: 'requestId',
    doubt: '接受结果缺少服务端确认',
  })
}

/**
 * What tells the three kinds apart when they are settled: the state that confirms, the id to keep,
 * and the words for an answer that confirms nothing.
 */
interface Expectation {
  kind: RelationKind
  confirmed: 'following' | 'pending' | 'accepted'
  id: 'relationshipId' | 'requestId'
  doubt: string
}

function settle(action: RelationAction, result: RelationResult, expected: Expectation): RelationAction {
  // An answer for another kind, or one that arrives when nothing is running, returns the same
  // object. A late reply therefore can't overwrite a newer outcome.
  if (action.kind !== expected.kind || action.phase !== 'submitting') return action
  if (!result.ok) return rejectRelationAction(action, result)
  const { serverConfirmed, state } = result.data
  // For example, a friend request answered with 'accepted' isn't the expected 'pending', so it
  // becomes 'unknown' with the words of `doubt`.
  if (!serverConfirmed || state !== expected.confirmed) {
    return { ...action, phase: 'unknown', retryable: true, message: expected.doubt }
  }
  // The phase is confirmed even when the answer lacks the id, which then is null.
  const serverRequestId = result.data[expected.id] ?? null
  return { ...action, phase: expected.confirmed, serverRequestId, retryable: false, message: null }
}

export function rejectRelationAction(action: RelationAction, failure: RelationshipFailure): RelationAction {
  // These three kinds share the phase 'blocked'. An 'unknown' failure keeps its name, and whatever
  // else, such as 'duplicate' or 'invalid', ends as 'rejected'.
  const isRefused = ['blocked', 'privacy', 'self'].includes(failure.kind)
  const phase = isRefused ? 'blocked' : failure.kind === 'unknown' ? 'unknown' : 'rejected'
  return { ...action, phase, retryable: failure.retryable, message: failure.message }
}

const UNKNOWN: Record<RelationKind, string> = {
  follow: '关注结果未知，请重试',
  'friend-request': '好友申请结果未知，请重试',
  'friend-accept': '接受好友申请结果未知，请重试',
}

/** What to say of an action that wasn't confirmed. Its own message may be a code. */
export const describeRelationFailure = ({ kind, message }: RelationAction): string =>
  chineseTextOr(message, UNKNOWN[kind])
