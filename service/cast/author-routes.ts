/*
 * Lets the maker of a promo video invite people to its roles, look at what they sent and decide on
 * it. inFilm first makes sure that the film is among the caller's own, inInvitation then finds the
 * invitation within that film, and the handlers behind them rely on both. The invitations live in
 * the CastWorld of the caller's world, where the invitee's routes change them too, so
 * reviewRevision keeps a decision from landing on material that came in meanwhile. A preview hands
 * out a signed address, and the media route gives the bytes.
 */
import { randomBytes, randomUUID } from 'node:crypto'
import * as v from 'valibot'
import { ENVIRONMENT_ORIGINS } from '@/lib/environments'
import type { castInvitationReceiptSchema } from '@/features/cast/records'
import { filledTrimmed } from '@/lib/decode'
import { cutRange } from '../../dev/media-range'
import { inCreation, type CreationCall } from '../creation/creation-call'
import { canInviteFor } from '../creation/works/promos'
import { checkAddress, signMediaAddress } from '../media-addresses'
import { filmsOf } from '../promo/films/films'
import { Refusal, success, type Reply } from '../replies'
import type { Handler, Routes } from '../router'
import { findThread, say, textOf } from '../social/messages/threads'
import { notify, type News } from '../social/notifications/notices'
import { CASTING, castingOf, pathOfInvitation, type CastWorld } from './cast-world'
import { describeSent, stateOf, type CastFilm, type Invitation } from './invitation'
import { kindOf } from './material'

const ALL = '/api/v1/promo-videos/:filmId/cast-invitations'
const ONE = `${ALL}/:invitationId`
const PREVIEW_MS = 5 * 60_000

/**
 * What a handler gets once inFilm has let the call through: film is a fresh copy of a few fields,
 * casting is the live store that changes go into.
 */
type FilmCall = CreationCall & { film: CastFilm; canInvite: boolean; casting: CastWorld }

const inFilm = (handler: Handler<FilmCall>) =>
  inCreation((call) => {
    const casting = castingOf(call.world)
    const filmId = decodeURIComponent(call.params.filmId ?? '')
    const own = filmsOf(call).find(({ assetId }) => assetId === filmId)
    if (!own) {
      // Another maker's film is known here by the invitations that exist for it: with at least one
      // the answer is 403, otherwise 404.
      const isSomebodyElses = casting.invitations.some(({ film }) => film.assetId === filmId)
      throw isSomebodyElses ? new Refusal(403, 'permission_denied') : new Refusal(404, 'asset_not_found')
    }
    const { assetId, title, covers, releaseId } = own
    const ownerId = call.account.userId
    // A new invitation keeps this very object, so it goes on showing the title, cover and
    // published state of the moment it was made.
    const film = { assetId, ownerId, title, coverUrl: covers.current.url, isPublished: releaseId !== null }
    return handler({ ...call, film, canInvite: canInviteFor(own), casting })
  })

const inInvitation = (handler: Handler<FilmCall & { invitation: Invitation }>) =>
  inFilm((call) => {
    const invitationId = decodeURIComponent(call.params.invitationId ?? '')
    const invitation = call.casting.invitations.find((one) => one.invitationId === invitationId)
    // An unknown id leaves undefined here, which equals no assetId, so one check refuses both a
    // missing invitation and one that belongs to another film.
    if (invitation?.film.assetId !== call.film.assetId) throw new Refusal(404, 'invitation_not_found')
    return handler({ ...call, invitation })
  })

/**
 * A text that is no date parses to NaN, which is never greater than now, so it is refused like an
 * end in the past.
 */
const orderSchema = v.object({
  roleId: v.pipe(filledTrimmed, v.maxLength(40)),
  expiresAt: v.pipe(
    v.string(),
    v.check((text) => Date.parse(text) > Date.now()),
  ),
  subjectUserId: v.optional(v.string()),
})

function createInvitation(
  { casting, world }: FilmCall,
  order: Pick<Invitation, 'film' | 'role' | 'addresseeId' | 'expiresAtMs'>,
): Invitation {
  // The 32 random bytes become 43 characters of base64url, which a link can carry without
  // escaping.
  const invitation: Invitation = {
    ...order,
    invitationId: `invite-${randomUUID()}`,
    token: randomBytes(32).toString('base64url'),
    materials: [],
    reviewRevision: 0,
    review: { state: 'pending', reason: null, at: null },
  }
  casting.invitations.push(invitation)
  const { addresseeId, film, role } = order
  if (addresseeId) {
    const words = textOf(
      `邀请你出演《${film.title}》的「${role}」\n${ENVIRONMENT_ORIGINS.test.share}${pathOfInvitation(invitation)}`,
    )
    say(findThread(world, film.ownerId, addresseeId), film.ownerId, words)
  }
  return invitation
}

function invite(call: FilmCall): Response {
  const { film, canInvite, casting, world, account, body } = call
  const order = v.safeParse(orderSchema, body)
  if (!order.success) throw new Refusal(422, 'validation_error', order.issues[0].message)
  if (!canInvite) throw new Refusal(409, 'cast_invite_unavailable')
  const { roleId: role, expiresAt, subjectUserId: addresseeId } = order.output
  // Naming nobody makes an open invitation. Somebody who is named must have an account in this
  // world and cannot be the maker.
  const isSomebody = !addresseeId || (addresseeId !== account.userId && world.accounts.has(addresseeId))
  if (!isSomebody) throw new Refusal(422, 'subject_invalid')
  const expiresAtMs = Date.parse(expiresAt)
  // When a connection breaks, browsers send the request again by themselves. No other has the same end to the millisecond.
  const made = casting.invitations.find(
    (one) =>
      one.film.assetId === film.assetId &&
      one.role === role &&
      one.addresseeId === addresseeId &&
      one.expiresAtMs === expiresAtMs,
  )
  // A repeated request gets the first token again, and as createInvitation is skipped, the
  // addressee gets no second message.
  const invitation = made ?? createInvitation(call, { film, role, addresseeId, expiresAtMs })
  const { invitationId, token } = invitation
  return success<Reply<typeof castInvitationReceiptSchema>>({
    invitationId,
    assetId: film.assetId,
    state: 'pending',
    expiresAt,
    token,
  })
}

function preview({ invitation }: FilmCall & { invitation: Invitation }): Response {
  const material = invitation.materials.at(-1)
  if (!material || stateOf(invitation) !== 'accepted') throw new Refusal(404, 'cast_material_not_found')
  const { mediaId, mimeType } = material
  // One moment serves both the signed address and the expiresAt in the reply, so the two cannot
  // drift apart.
  const untilMs = Date.now() + PREVIEW_MS
  return success({
    kind: kindOf(mimeType),
    mimeType,
    mediaId,
    materialRevision: invitation.materials.length,
    reviewRevision: invitation.reviewRevision,
    expiresAt: new Date(untilMs).toISOString(),
    url: signMediaAddress(`/cast/${mediaId}`, untilMs),
  })
}

/**
 * The action in the request becomes the state that is stored. After accepted or declined no more
 * material is taken in; reupload_requested leaves the way open.
 */
const DECISIONS = { accept: 'accepted', decline: 'declined', request_reupload: 'reupload_requested' } as const
const NEWS = {
  accepted: '通过了你的参演资料',
  declined: '没有通过你的参演资料',
  reupload_requested: '请你重新上传参演素材',
}

/** Only what is to be sent again has a page of its own. */
function tellOfReview(
  { world, account }: FilmCall,
  { invitationId, review: { state, reason } }: Invitation,
  to: string,
) {
  if (state === 'pending') return
  const target: Pick<News, 'kind' | 'deepLinkKind' | 'resourceRef'> =
    state === 'reupload_requested'
      ? { kind: 'interaction', deepLinkKind: 'cast', resourceRef: invitationId }
      : { kind: 'system', deepLinkKind: 'none', resourceRef: null }
  // Only a refusal carries its reason in the notice. The reason for a new upload stays in
  // review.reason, which the invitation shows as reviewReason.
  const body = `${account.name}${NEWS[state]}${reason && state === 'declined' ? `：${reason}` : ''}`
  notify(world, to, { ...target, type: CASTING, title: '参演资料审核', body })
}

const reviewSchema = v.object({
  action: v.picklist(['accept', 'decline', 'request_reupload']),
  expectedRevision: v.number(),
  reason: v.optional(filledTrimmed, undefined),
})

function review(call: FilmCall & { invitation: Invitation }): Response {
  const { invitation, body } = call
  const order = v.safeParse(reviewSchema, body)
  // Whether a reason is needed depends on the action, which the schema does not express: accept
  // may go without, the other two may not.
  const needsReason = order.output && body.action !== 'accept' && !body.reason
  if (!order.success || needsReason) throw new Refusal(422, 'validation_error')
  const { action, expectedRevision, reason = null } = order.output
  // The number rises with each new material and each decision. If the author saw revision 1 and
  // another photo has made it 2, the decision is refused instead of being applied to a photo they
  // have not seen.
  if (expectedRevision !== invitation.reviewRevision) throw new Refusal(409, 'version_conflict')
  const { response, materials } = invitation
  // A decision needs material and a pending review, so after a request for a new upload the author
  // cannot decide again until different material has arrived.
  const isReviewable =
    stateOf(invitation) === 'accepted' && materials.length > 0 && invitation.review.state === 'pending'
  if (!isReviewable || !response) throw new Refusal(409, 'cast_review_unavailable')
  const state = DECISIONS[action]
  invitation.review = { state, reason, at: new Date().toISOString() }
  invitation.reviewRevision += 1
  // Comes after the new review is set, because the notice is worded from invitation.review. It
  // goes to whoever responded, which for an open invitation is the only person known.
  tellOfReview(call, invitation, response.subjectId)
  return success(describeSent(invitation))
}

/** Who acts in a promo video is up to its maker. */
export const castAuthorRoutes: Routes = {
  [`GET ${ALL}`]: inFilm(({ film, casting }) => {
    const sent = casting.invitations.filter((invitation) => invitation.film.assetId === film.assetId)
    return success({ items: sent.map(describeSent) })
  }),
  [`POST ${ALL}`]: inFilm(invite),
  [`GET ${ONE}/material-preview`]: inInvitation(preview),
  [`POST ${ONE}/review`]: inInvitation(review),
  'GET /media/cast/:mediaId': ({ url, world, params, request }) => {
    checkAddress(url)
    // Looks through all materials, not just the last of each invitation, so an address signed
    // before a newer upload still finds its own bytes.
    const materials = castingOf(world).invitations.flatMap((invitation) => invitation.materials)
    const material = materials.find(({ mediaId }) => mediaId === params.mediaId)
    if (!material) throw new Refusal(404, 'not_found')
    const headers = { 'Access-Control-Allow-Origin': '*', 'Content-Type': material.mimeType }
    return cutRange(new Response(material.bytes, { headers }), request.headers.get('Range'))
  },
}
