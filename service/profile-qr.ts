/*
 * Gives people a code that leads to their profile, for callers who are signed in. The codes sit in
 * world.profileCodes, one for each user id. codeOf makes one when it is first needed, and a reset
 * replaces it. Looking at a person by code or by id goes through findVisible before anything about
 * them is told.
 */
import { randomBytes } from 'node:crypto'
import type { Person } from './people'
import { Refusal, success } from './replies'
import { signedIn, type Routes } from './router'
import type { World } from './world'

const newCode = (): string => randomBytes(32).toString('base64url')

/** Everybody has one code. It stays until it is reset. */
function codeOf(world: World, { userId }: Person): string {
  const code = world.profileCodes.get(userId) ?? newCode()
  world.profileCodes.set(userId, code)
  return code
}

/** Whoever has blocked somebody is not there for them. */
function findVisible(world: World, viewer: Person, userId: string | undefined): Person {
  const person = world.accounts.get(userId ?? '')
  // The key has the one who blocks first and the viewer second, so a block works in this direction
  // alone.
  const isBlocked = person && world.blocks.has(`${person.userId} ${viewer.userId}`)
  // Blocked and unknown get the same answer, so a viewer can't tell one from the other.
  if (!person || isBlocked) throw new Refusal(404, 'profile_not_found')
  return person
}

export const profileQrRoutes: Routes = {
  'PUT /api/v1/profile-qr/me': signedIn(({ world, account }) => success({ code: codeOf(world, account) })),

  'POST /api/v1/profile-qr/reset': signedIn(({ world, account, body }) => {
    // The caller has to name the present code. A reset that is sent again with the old one gets
    // 409 and doesn't replace the new code.
    if (body.expectedCode !== codeOf(world, account)) throw new Refusal(409, 'conflict')
    world.profileCodes.set(account.userId, newCode())
    return success({ code: codeOf(world, account) })
  }),

  'GET /api/v1/profile-qr/:code': signedIn(({ world, account, params }) => {
    // The map goes from person to code, so this searches its entries. A code that was reset is no
    // longer among them: owner stays undefined, and findVisible answers 404.
    const [owner] = [...world.profileCodes].find(([, code]) => code === params.code) ?? []
    const { userId, name: displayName, gender, region, avatarUrl } = findVisible(world, account, owner)
    return success({ profile: { userId, displayName, gender, region, avatarUrl } })
  }),

  'POST /api/v1/profiles/:userId/qr-card': signedIn(({ world, account, params }) => {
    const person = findVisible(world, account, params.userId)
    const { userId, publicUserId, name: displayName, avatarUrl = null } = person
    return success({ code: codeOf(world, person), profile: { userId, publicUserId, displayName, avatarUrl } })
  }),
}
