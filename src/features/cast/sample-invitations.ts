/*
 * Answers in place of the server on sample pages: one function gives an invitation with its
 * decision, the other the outcome of accepting or rejecting. Both look at simulate before
 * visualSeed and return undefined when neither applies, so that a caller can tell that there is no
 * sample.
 */
import {
  blankCastInvitation,
  type CastDecision,
  type CastInvitationDetail,
  type CastResponse,
  type CastSampleQuery,
  type OpenedCastInvitation,
} from './invitation-detail'

/**
 * The changes are spread last, so they win over the defaults, invitationId included.
 */
const sampleInvitation = (invitationId: string, changes: Partial<CastInvitationDetail> = {}): CastInvitationDetail => ({
  ...blankCastInvitation(invitationId, 'pending'),
  assetId: 'promo-asset-1',
  roleId: 'grandma',
  roleName: '外婆',
  subjectId: 'acct-invitee',
  inviterId: 'acct-author',
  ...changes,
})

/** What a sample page shows instead of an invitation that the server keeps. */
export function sampleCastInvitation({
  invitationId,
  visualSeed,
  simulate,
}: { invitationId: string } & CastSampleQuery): OpenedCastInvitation | undefined {
  const sample = (changes: Partial<CastInvitationDetail>, decision: CastDecision): OpenedCastInvitation => ({
    invitation: sampleInvitation(invitationId, changes),
    decision,
  })
  if (simulate === 'expired') {
    const expiresAt = '2020-01-01T00:00:00.000Z'
    return sample({ state: simulate, expiresAt }, { kind: simulate, message: '邀请已过期' })
  }
  if (simulate === 'revoked') return sample({ state: simulate }, { kind: simulate, message: '邀请已撤销' })
  if (simulate === 'mismatch') {
    const changes = { state: 'account_mismatch', subjectId: 'acct-other' } as const
    return sample(changes, { kind: 'account_mismatch', message: '账号不匹配' })
  }
  if (!visualSeed) return undefined
  // The id goes into the invitation and the decision alike, so that both name the same one.
  const id = invitationId || 'inv-cast-demo-1'
  return sample({ invitationId: id }, { kind: 'pending', invitationId: id })
}

export function sampleCastResponse(response: CastResponse & CastSampleQuery): CastDecision | undefined {
  const { invitationId, action, authorizationConfirmed, visualSeed, simulate } = response
  // This comes before the visualSeed check, so a duplicate is simulated without a seed too.
  if (simulate === 'duplicate') return { kind: 'exhausted', message: '邀请已接受，不能重复接受' }
  if (!visualSeed) return undefined
  if (action === 'reject') return { kind: 'rejected', message: '已暂不参演' }
  // Nothing but true confirms; a missing value fails as well. Rejecting was answered above and
  // needs no confirmation.
  if (authorizationConfirmed !== true) return { kind: 'failed', message: '请先确认肖像授权' }
  return { kind: 'accepted', invitationId, authorizationVersion: 1 }
}
