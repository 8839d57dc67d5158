/*
 * Defines what is known about one invitation and what follows from it for the person who opened
 * it. An unknown value from the server is decoded into a detail with a known state, and that state
 * is then reduced to a decision. When the server refuses instead, its error code is mapped to the
 * same kinds of decision, and a blank detail takes the place of the one that never came. Callers
 * can so treat a refusal and a closed invitation alike.
 */
import { isObjectRecord } from '@/lib/object-record'
import { castWorkFields, type CastDecodeResult, type CastInvitationState, type CastWorkFields } from './records'

/**
 * The satisfies clause makes the build fail on a state that the records don't know, while the
 * literal types remain for DetailState.
 */
const DETAIL_STATES = [
  'pending',
  'accepted',
  'rejected',
  'expired',
  'revoked',
  'exhausted',
  'account_mismatch',
  'failed',
  'unknown',
] as const satisfies readonly CastInvitationState[]
type DetailState = (typeof DETAIL_STATES)[number]

/** One invitation as the holder of its link reads it. */
export interface CastInvitationDetail extends Partial<CastWorkFields> {
  invitationId: string
  assetId: string
  roleId: string
  roleName: string
  subjectId: string
  inviterId: string
  state: DetailState
  expiresAt: string | null
  mediaId: string | null
  /**
   * Null when the server sent no number; decisionOfInvitation then counts it as 1.
   */
  authorizationVersion: number | null
  creatorReviewState: string | null
  reviewReason: string | null
  reviewedAt: string | null
  reviewRevision: number
}

/**
 * The kinds that an error code can be mapped to. A rejection isn't among them, because it is read
 * from the state.
 */
export type CastRefusal = 'expired' | 'revoked' | 'exhausted' | 'account_mismatch'

/** What came of asking for an invitation, or of answering it. */
export type CastDecision =
  | { kind: 'pending'; invitationId?: string }
  | { kind: 'accepted'; invitationId: string; authorizationVersion: number }
  | { kind: CastRefusal | 'rejected' | 'failed'; message?: string }
  | { kind: 'unknown'; message?: string; correlationId?: string }

export interface OpenedCastInvitation {
  /**
   * Blank apart from its id and state when the server refused to show it.
   */
  invitation: CastInvitationDetail
  decision: CastDecision
}

export interface CastResponse {
  invitationId: string
  action: 'accept' | 'reject'
  capability: string
  authorizationConfirmed?: boolean
}

/** Sample pages ask no server. */
export interface CastSampleQuery {
  visualSeed?: boolean
  simulate?: string
}

/**
 * Falls back only for values that aren't strings: an empty or blank string is kept.
 */
const textOr = (value: unknown, fallback = ''): string => (typeof value === 'string' ? value : fallback)
const textOrNull = (value: unknown): string | null => (typeof value === 'string' ? value : null)

/**
 * Lets a refusal travel in the same shape as an invitation that was read, so that pages need no
 * separate case for it.
 */
export const blankCastInvitation = (invitationId: string, state: DetailState): CastInvitationDetail => ({
  invitationId,
  state,
  assetId: '',
  roleId: '',
  roleName: '',
  subjectId: '',
  inviterId: '',
  expiresAt: null,
  mediaId: null,
  authorizationVersion: null,
  creatorReviewState: null,
  reviewReason: null,
  reviewedAt: null,
  reviewRevision: 0,
})

/**
 * Only the id and the state can make this fail. Other fields read here get a blank value when
 * their type is wrong, so one odd field doesn't hide the invitation.
 */
export function decodeCastInvitationDetail(sent: unknown): CastDecodeResult<CastInvitationDetail> {
  if (!isObjectRecord(sent)) return { ok: false, code: 'cast_invitation_decode_failed' }
  const invitationId = textOr(sent.invitationId)
  if (!invitationId) return { ok: false, code: 'cast_invitation_id_missing' }
  // A missing state counts as pending, but an unlisted one refuses the whole invitation: nothing
  // sent gives pending, "declined" gives the error below.
  const state = DETAIL_STATES.find((one) => one === textOr(sent.state, 'pending'))
  if (!state) return { ok: false, code: 'cast_invitation_state_invalid' }
  const { authorizationVersion, reviewRevision } = sent
  // The role id replaces a role name that isn't text; an empty name stays empty. The work fields
  // are spread last and would win over a field of the same name.
  const data: CastInvitationDetail = {
    invitationId,
    state,
    assetId: textOr(sent.assetId),
    roleId: textOr(sent.roleId),
    roleName: textOr(sent.roleName, textOr(sent.roleId)),
    subjectId: textOr(sent.subjectId),
    inviterId: textOr(sent.inviterId),
    expiresAt: textOrNull(sent.expiresAt),
    mediaId: textOrNull(sent.mediaId),
    authorizationVersion: typeof authorizationVersion === 'number' ? authorizationVersion : null,
    creatorReviewState: textOr(sent.creatorReviewState) || null,
    reviewReason: textOrNull(sent.reviewReason),
    reviewedAt: textOrNull(sent.reviewedAt),
    reviewRevision: typeof reviewRevision === 'number' && Number.isFinite(reviewRevision) ? reviewRevision : 0,
    ...castWorkFields(sent),
  }
  return { ok: true, data }
}

export function decisionOfInvitation(invitation: CastInvitationDetail): CastDecision {
  const { state, invitationId, authorizationVersion } = invitation
  if (state === 'expired') return { kind: state, message: '邀请已过期' }
  if (state === 'revoked') return { kind: state, message: '邀请已撤销' }
  // The decision needs a number, so a missing version becomes 1, while a version of 3 stays 3.
  if (state === 'accepted') return { kind: state, invitationId, authorizationVersion: authorizationVersion ?? 1 }
  // These carry no message, so that applyCastDecision adds its own.
  if (state === 'rejected' || state === 'exhausted' || state === 'account_mismatch') return { kind: state }
  // The states failed and unknown also end here and leave the invitation open for an answer.
  return { kind: 'pending', invitationId }
}

/**
 * A used capability, a used invitation and an earlier acceptance all become exhausted, the kind
 * for which the accept page checks whether the first answer was the visitor's own. The lookup goes
 * through Object.hasOwn, so a code such as "toString" finds nothing inherited.
 */
const REFUSALS: Readonly<Partial<Record<string, CastRefusal>>> = {
  capability_expired: 'expired',
  invite_expired: 'expired',
  capability_revoked: 'revoked',
  invite_revoked: 'revoked',
  capability_exhausted: 'exhausted',
  invite_exhausted: 'exhausted',
  already_accepted: 'exhausted',
  subject_mismatch: 'account_mismatch',
  capability_target_mismatch: 'account_mismatch',
}

/** Nothing for a code that doesn't say how the invitation stands. */
export const mapCastInvitationErrorCode = (code: string): CastRefusal | undefined =>
  Object.hasOwn(REFUSALS, code) ? REFUSALS[code] : undefined
