/*
 * Keeps one invitation as an immutable record while it is being answered. A decision is first
 * turned into a set of changes, which are then merged into a copy whose revision is one higher.
 * What an acceptance does depends on the phase that the record has already reached, so decisions
 * have to be applied in the order in which they arrive. Nothing is stored here: the caller must
 * keep the record it gets back.
 */
import type { CastDecision } from '../invitation-detail'

/** An invitation while its invitee answers it. Each change gives a new record. */
export interface CastAcceptanceState {
  invitationId: string
  assetId: string
  roleId: string
  roleName: string
  subjectId: string
  inviterId: string
  phase: CastDecision['kind']
  authorizationConfirmed: boolean
  /**
   * Null until an acceptance is applied. Later decisions of another kind leave it as it is.
   */
  authorizationVersion: number | null
  /** Grows with every change. */
  durableRevision: number
  correlationId: string | null
  /** Explains the phase in Chinese. */
  message: string | null
}

type Invited = 'assetId' | 'roleId' | 'roleName' | 'subjectId' | 'inviterId'

export const createCastAcceptanceState = ({
  invitationId,
  assetId = '',
  roleId = '',
  roleName = '',
  subjectId = '',
  inviterId = '',
}: { invitationId: string } & Partial<Pick<CastAcceptanceState, Invited>>): CastAcceptanceState => ({
  invitationId,
  assetId,
  roleId,
  roleName,
  subjectId,
  inviterId,
  phase: 'pending',
  authorizationConfirmed: false,
  authorizationVersion: null,
  durableRevision: 1,
  correlationId: null,
  message: null,
})

/**
 * The revision is written last, so nothing in the changes can override it.
 */
export const reviseCastAcceptance = (
  state: CastAcceptanceState,
  changes: Partial<Omit<CastAcceptanceState, 'durableRevision'>>,
): CastAcceptanceState => ({ ...state, ...changes, durableRevision: state.durableRevision + 1 })

/**
 * An acceptance can't leave these phases. After account_mismatch, failed or unknown it still goes
 * through, because those don't say that the invitation is closed.
 */
const CLOSED_PHASES: readonly CastAcceptanceState['phase'][] = ['expired', 'revoked', 'rejected', 'exhausted']

/** For a decision that brings no Chinese text of its own. */
export const CAST_DECISION_MESSAGES = {
  rejected: '已拒绝参演',
  expired: '邀请已过期',
  revoked: '邀请已撤销',
  exhausted: '邀请已使用',
  account_mismatch: '账号不匹配',
  failed: '操作失败，请重试',
  unknown: '结果未知，请回查',
}

function changesOf(state: CastAcceptanceState, decision: CastDecision): Partial<CastAcceptanceState> {
  const { kind } = decision
  if (kind === 'pending') {
    // Applies from whatever phase the record is in, and drops the text that explained the earlier
    // one.
    return { phase: kind, invitationId: decision.invitationId ?? state.invitationId, message: null }
  }
  if (kind !== 'accepted') {
    // Only a missing message is replaced; an empty one stays empty, and whoever shows it needs a
    // text of their own.
    const message = decision.message ?? CAST_DECISION_MESSAGES[kind]
    // An unknown outcome without a correlation id keeps the one stored before.
    const correlationId = (kind === 'unknown' && decision.correlationId) || state.correlationId
    return { phase: kind, correlationId, message }
  }
  // A second acceptance counts as a used invitation, but the authorization from the first one
  // stays in the record.
  if (state.phase === 'accepted') return { phase: 'exhausted', message: '邀请已接受，不能重复接受' }
  // The phase stays as it was and only the revision moves on: expired followed by accepted ends as
  // expired with revision 3 and the text of the expiry.
  if (CLOSED_PHASES.includes(state.phase)) {
    return { message: state.message ?? `邀请已${state.phase}，不能再接受` }
  }
  const { invitationId, authorizationVersion } = decision
  return { phase: kind, invitationId, authorizationConfirmed: true, authorizationVersion, message: null }
}

export const applyCastDecision = (state: CastAcceptanceState, decision: CastDecision): CastAcceptanceState =>
  reviseCastAcceptance(state, changesOf(state, decision))
