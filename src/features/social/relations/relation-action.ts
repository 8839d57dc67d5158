export type RelationKind = 'follow' | 'friend-request' | 'friend-accept'

export type RelationPhase =
  | 'idle'
  | 'submitting'
  | 'following'
  | 'pending'
  | 'accepted'
  /** Refused because of a block, of privacy, or because it is the user's own account. */
  | 'blocked'
  /** The server may have done it; nobody has said so. */
  | 'unknown'
  | 'rejected'

/** What a page does with one relation to one user. */
export interface RelationAction {
  kind: RelationKind
  subjectId: string
  phase: RelationPhase
  attempt: number
  serverRequestId: string | null
  retryable: boolean
  message: string | null
}

export interface RelationFailure {
  ok: false
  kind: string
  retryable: boolean
  message: string
}

export interface RelationSuccess {
  ok: true
  data: { serverConfirmed: boolean; state: string; relationshipId?: string; requestId?: string }
}

export type RelationResult = RelationSuccess | RelationFailure

export function initialRelationAction({ kind, subjectId }: Pick<RelationAction, 'kind' | 'subjectId'>): RelationAction {
  return { kind, subjectId, phase: 'idle', attempt: 0, serverRequestId: null, retryable: false, message: null }
}

const CONFIRMED: readonly RelationPhase[] = ['following', 'pending', 'accepted']

/** Refuses a second tap, and a request for what the server has confirmed already. */
export function beginRelationAction(
  action: RelationAction,
):
  | { ok: true; state: RelationAction }
  | { ok: false; reasonCode: 'duplicate_click' | 'already_confirmed'; state: RelationAction } {
  if (action.phase === 'submitting') return { ok: false, reasonCode: 'duplicate_click', state: action }
  if (CONFIRMED.includes(action.phase)) return { ok: false, reasonCode: 'already_confirmed', state: action }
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

interface Expectation {
  kind: RelationKind
  confirmed: 'following' | 'pending'
  id: 'relationshipId' | 'requestId'
  doubt: string
}

function settle(action: RelationAction, result: RelationResult, expected: Expectation): RelationAction {
  if (action.kind !== expected.kind || action.phase !== 'submitting') return action
  if (!result.ok) return rejectRelationAction(action, result)
  const { serverConfirmed, state } = result.data
  if (!serverConfirmed || state !== expected.confirmed) {
    return { ...action, phase: 'unknown', retryable: true, message: expected.doubt }
  }
  const serverRequestId = result.data[expected.id] ?? null
  return { ...action, phase: expected.confirmed, serverRequestId, retryable: false, message: null }
}

export function rejectRelationAction(action: RelationAction, failure: RelationFailure): RelationAction {
  const isRefused = ['blocked', 'privacy', 'self'].includes(failure.kind)
  const phase = isRefused ? 'blocked' : failure.kind === 'unknown' ? 'unknown' : 'rejected'
  return { ...action, phase, retryable: failure.retryable, message: failure.message }
}
