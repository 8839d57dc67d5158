/*
 * Hands out the code on a person's card, finds the person behind a code, and turns a scanned
 * one-use token into a friend request. Card codes are not stored: they are hashed from the user id
 * and a reset count in the world, so raising the count makes the old code lead nowhere. Scan
 * tokens, by contrast, are random and kept in world.friendCodes with an owner, an expiry and a
 * used mark.
 */
import { createHash, randomUUID } from 'node:crypto'
import type { Person } from '../people'
import { isBlocked } from '../relationships'
import { Refusal, success } from '../replies'
import { signedIn, type Routes } from '../router'
import type { World } from '../world'
import { askToBeFriends } from './friend-request-routes'
import { hasTrait } from './neighbourhood'

/** The code on somebody's card stays the same until they reset it, also when this back end is started anew. */
const codeOf = (world: World, userId: string): string =>
  createHash('sha256')
    .update(`${userId} ${world.codeResets.get(userId) ?? 0}`)
    .digest('base64url')

/**
 * A missing person, a hidden card and a block give the same 404, so the viewer can't tell which it
 * was.
 */
function requireCard(world: World, viewerId: string, person: Person | undefined): Person {
  const isHidden = !person || hasTrait(person.userId, 'hides-card') || isBlocked(world, viewerId, person.userId)
  if (isHidden) throw new Refusal(404, 'profile_not_found')
  return person
}

export const codeRoutes: Routes = {
  'PUT /api/v1/profile-qr/me': signedIn(({ world, account }) => success({ code: codeOf(world, account.userId) })),

  'POST /api/v1/profile-qr/reset': signedIn(({ world, account: { userId }, body }) => {
    // A reset repeated with the old code gets 409 instead of changing the code a second time.
    if (body.expectedCode !== codeOf(world, userId)) throw new Refusal(409, 'profile_qr_changed')
    world.codeResets.set(userId, (world.codeResets.get(userId) ?? 0) + 1)
    return success({ code: codeOf(world, userId) })
  }),

  'GET /api/v1/profile-qr/:code': signedIn(({ world, account, params }) => {
    // A hash can't be turned back into a user id, so codes are computed account by account until
    // one matches.
    const owner = [...world.accounts.values()].find(({ userId }) => codeOf(world, userId) === params.code)
    const { userId, name: displayName, gender, region, avatarUrl } = requireCard(world, account.userId, owner)
    return success({ profile: { userId, displayName, gender, region, avatarUrl } })
  }),

  'POST /api/v1/profiles/:userId/qr-card': signedIn(({ world, account, params }) => {
    const owner = requireCard(world, account.userId, world.accounts.get(params.userId ?? ''))
    const { userId, publicUserId, name: displayName, avatarUrl = null } = owner
    return success({ code: codeOf(world, userId), profile: { userId, publicUserId, displayName, avatarUrl } })
  }),

  'POST /api/v1/qr-capabilities': signedIn(({ world, account, body }) => {
    const expiresAt = String(body.expiresAt)
    // The negated comparison also refuses an unreadable date, since NaN > now is false.
    if (!(Date.parse(expiresAt) > Date.now())) throw new Refusal(400, 'capability_expired')
    const [qrCapabilityId, token] = [randomUUID(), randomUUID()]
    world.friendCodes.set(token, { ownerId: account.userId, expiresAtMs: Date.parse(expiresAt), isUsed: false })
    return success({ qrCapabilityId, token, expiresAt })
  }),

  'POST /api/v1/qr-capabilities/scan': signedIn(({ world, account, body }) => {
    const grant = world.friendCodes.get(String(body.token))
    const owner = world.accounts.get(grant?.ownerId ?? '')
    if (!grant || !owner) throw new Refusal(400, 'capability_invalid')
    if (grant.expiresAtMs <= Date.now()) throw new Refusal(410, 'capability_expired')
    if (grant.isUsed) throw new Refusal(409, 'capability_exhausted')
    const answer = askToBeFriends(world, account, owner, 'qr_scan')
    // Set after asking, because askToBeFriends throws on a refusal: whoever scans their own token
    // gets an error, and it stays unused.
    grant.isUsed = true
    return success(answer)
  }),
}
