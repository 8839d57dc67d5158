/*
 * Serves those who are invited: they open an invitation by its link, accept or turn it down, and
 * send a photo or a voice for the role. The order is fixed, as material is taken only after an
 * acceptance with consent, and each new material puts the review back to pending for the author.
 * The token from the link opens a single invitation, while the list of one's own needs an account.
 * A further route for development lists the invitations with their links and the notices about
 * casting.
 */
import { randomUUID } from 'node:crypto'
import { Refusal, success } from '../replies'
import { signedIn, type Call, type Handler, type Routes } from '../router'
import { findSession } from '../sessions'
import { notify } from '../social/notifications/notices'
import { CASTING, castingOf, pathOfInvitation } from './cast-world'
import { describe, describeSent, stateOf, type Invitation } from './invitation'
import { checkMaterial } from './material'

const MINE = '/api/v1/cast-invitations/mine'
const ONE = '/api/v1/cast-invitations/:invitationId'

/** Nobody needs an account for this; the link is enough. */
function requireInvitation({ world, params }: Call, capability: unknown): Invitation {
  // Has to come first: an unknown invitation has no token, and a missing capability would equal
  // that undefined below.
  if (!capability) throw new Refusal(400, 'capability_missing', '缺少参演邀请授权凭据')
  const invitationId = decodeURIComponent(params.invitationId ?? '')
  const invitation = castingOf(world).invitations.find((one) => one.invitationId === invitationId)
  if (invitation?.token === capability) return invitation
  throw new Refusal(403, 'capability_invalid', '邀请凭据无效，请通过原邀请链接进入')
}

/** An invitation that names somebody is theirs alone. */
function checkAddressee({ world, request }: Call, { addresseeId }: Invitation): void {
  if (!addresseeId || findSession(world, request)?.userId === addresseeId) return
  throw new Refusal(403, 'subject_mismatch', '请登录受邀账号后重新打开链接')
}

const read: Handler = (call) => {
  // The state is not checked, so an expired, revoked or answered invitation can still be read and
  // shows its state.
  const invitation = requireInvitation(call, call.url.searchParams.get('capability'))
  checkAddressee(call, invitation)
  return success({ ...describeSent(invitation), inviterId: invitation.film.ownerId })
}

/**
 * Has an entry for each result of stateOf except pending, so a new state there needs one here too.
 */
const REFUSALS = {
  expired: ['invite_expired', '邀请已过期'],
  revoked: ['invite_revoked', '邀请已撤销'],
  accepted: ['already_accepted', '邀请已接受，不能重复接受'],
  rejected: ['invite_exhausted', '你已婉拒这份邀请'],
} as const

const CONSENT = 'h5-explicit-portrait-authorization-v1'

const respond: Handler = (call) => {
  const { world, request, body } = call
  const invitation = requireInvitation(call, body.capability)
  checkAddressee(call, invitation)
  const state = stateOf(invitation)
  // An invitation is answered once. Accepting again, or accepting after turning it down, ends here
  // with 409.
  if (state !== 'pending') {
    const [code, message] = REFUSALS[state]
    throw new Refusal(409, code, message)
  }
  const isAccepted = body.action === 'accept'
  if (!isAccepted && body.action !== 'reject') throw new Refusal(422, 'validation_error')
  const isConfirmed = body.authorizationConfirmed === true && body.authorizationEvidence === CONSENT
  if (isAccepted && !isConfirmed) throw new Refusal(422, 'cast_consent_required', '请先确认肖像授权')
  // Without a session the answer gets a made-up id, and from then on that id stands for the
  // invitee, for instance when the review is announced.
  const subjectId = findSession(world, request)?.userId ?? `guest-${randomUUID()}`
  invitation.response = { state: isAccepted ? 'accepted' : 'rejected', at: new Date().toISOString(), subjectId }
  const { invitationId } = invitation
  return success({ state: invitation.response.state, invitationId, authorizationVersion: isAccepted ? 1 : null })
}

const receive: Handler = async (call) => {
  // A body that is no form becomes null, which then counts as a missing capability and gives 400.
  const form = await call.request.formData().catch(() => null)
  const invitation = requireInvitation(call, form?.get('capability'))
  const file = form?.get('file')
  // A plain text field called file arrives as a string and is refused as well.
  if (!(file instanceof File)) throw new Refusal(415, 'media_unsupported')
  // Stands before the next check, which would refuse a revoked invitation too, but with 409 and a
  // request for consent.
  if (invitation.isRevoked) throw new Refusal(410, 'capability_revoked')
  // An acceptance outlasts the end of the invitation, because stateOf looks at the response before
  // the time.
  if (stateOf(invitation) !== 'accepted') throw new Refusal(409, 'cast_consent_required')
  const { review, materials } = invitation
  if (review.state === 'accepted' || review.state === 'declined') throw new Refusal(409, 'cast_review_final')
  const material = checkMaterial(new Uint8Array(await file.arrayBuffer()))
  // Only the last material is compared. Sending A, then B, then A again makes three materials,
  // while A twice in a row makes one.
  if (materials.at(-1)?.digest !== material.digest) {
    materials.push(material)
    invitation.reviewRevision += 1
    invitation.review = { state: 'pending', reason: null, at: null }
    const { ownerId, assetId, title } = invitation.film
    // The sentence puts its own 《》 around the title, so those within it are dropped: 甲《乙》 is shown
    // as 《甲乙》.
    const body = `「${invitation.role}」收到了新的参演素材，来自《${title.replace(/[《》]/g, '')}》的邀请。`
    const target = { kind: 'system', deepLinkKind: 'promo', resourceRef: assetId } as const
    notify(call.world, ownerId, { ...target, type: CASTING, title: '收到参演素材', body })
  } else if (review.state === 'reupload_requested') {
    throw new Refusal(409, 'cast_reupload_same_material')
  }
  // On a repeated upload the new material, with its new mediaId, is thrown away and the reply
  // names the stored one.
  const kept = materials.at(-1) ?? material
  return success({
    mediaId: kept.mediaId,
    invitationId: invitation.invitationId,
    componentId: `component-${kept.mediaId}`,
    revision: materials.length,
    etag: kept.digest,
    creatorReviewState: invitation.review.state,
  })
}

export const castInviteeRoutes: Routes = {
  [`GET ${MINE}`]: signedIn(({ world, account }) => {
    // Whoever responded comes before whoever was addressed, so an open invitation appears in the
    // list of the account that answered it.
    const isOwn = ({ addresseeId, response }: Invitation) => (response?.subjectId ?? addresseeId) === account.userId
    const items = castingOf(world).invitations.filter(isOwn).map(describe)
    const count = (state: string): number => items.filter((item) => item.state === state).length
    // What is stored as rejected is counted as declined. Expired and revoked ones have no facet
    // and appear only in all.
    const facets = {
      all: items.length,
      pending: count('pending'),
      accepted: count('accepted'),
      declined: count('rejected'),
    }
    return success({ items, total: items.length, facets })
  }),
  [`GET ${ONE}`]: read,
  [`POST ${ONE}/respond`]: respond,
  [`POST ${ONE}/materials`]: receive,
}

export const castTools: Routes = {
  /** Where every invitation opens, and what people were told of them. */
  'GET /dev/casting': ({ world }) => {
    const { invitations } = castingOf(world)
    const notices = [...world.notices.values()]
      .flat()
      .filter(({ payload }) => payload.type === CASTING)
      .sort((one, other) => one.createdAt.localeCompare(other.createdAt))
      .map(({ payload }) => ({ text: payload.body }))
    const listed = invitations.map((invitation) => ({
      invitationId: invitation.invitationId,
      state: stateOf(invitation),
      addresseeId: invitation.addresseeId,
      opensAt: pathOfInvitation(invitation),
    }))
    return success({ invitations: listed, notices })
  },
}
