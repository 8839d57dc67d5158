/*
 * Lets people ask for, list, accept, reject and withdraw friend requests. The requests live in one
 * list in the world, and a route first finds the one it needs by id and by the side the caller
 * stands on. Asking goes through askToBeFriends, whichever way the other person was named, and the
 * state changes here are left to settleRequest.
 */
import { randomUUID } from 'node:crypto'
import type { Person } from '../people'
import { areFriends, findOpenRequest, settleRequest } from '../relationships'
import { Refusal, success } from '../replies'
import type { Routes } from '../router'
import type { World } from '../world'
import { hasTrait } from './neighbourhood'
import { cutPage, describePerson, isMeant, requirePerson } from './people-routes'
import { inTime, planAnswer } from './plans'
import type { FriendRequest } from './sample-relations'

/** Asking twice is one request; asking somebody who waits for an answer makes friends. */
export function askToBeFriends(world: World, from: Person, to: Person, source: FriendRequest['source'] = 'direct') {
  const [fromId, toId] = [from.userId, to.userId]
  if (fromId === toId) throw new Refusal(400, 'self_friend_forbidden')
  requirePerson(world, fromId, toId)
  const theirs = findOpenRequest(world, toId, fromId)
  // Accepting the opposite request has to come before the areFriends check, which then answers
  // with that request's id and adds no second one.
  if (theirs) settleRequest(world, theirs, 'accepted')
  // People who were friends already get a fresh id that belongs to no stored request.
  if (areFriends(world, fromId, toId)) return { requestId: theirs?.requestId ?? randomUUID(), state: 'accepted' }
  const open = findOpenRequest(world, fromId, toId)
  if (open) return { requestId: open.requestId, state: open.state }
  // Checked this late, the trait stops new requests only: friends and open requests have been
  // answered above.
  if (hasTrait(toId, 'takes-no-requests')) throw new Refusal(403, 'permission_denied')
  const updatedAt = new Date().toISOString()
  const request: FriendRequest = { requestId: randomUUID(), fromId, toId, state: 'pending', source, updatedAt }
  world.friendRequests.push(request)
  planAnswer(world, fromId, toId)
  return { requestId: request.requestId, state: request.state }
}

/**
 * The caller must stand on the given side, so nobody can accept a request they sent themselves.
 * Somebody else's request looks the same as an unknown id.
 */
function requireRequest(world: World, requestId: unknown, side: 'fromId' | 'toId', userId: string): FriendRequest {
  const request = world.friendRequests.find((one) => one.requestId === requestId && one[side] === userId)
  if (!request) throw new Refusal(404, 'friend_request_not_found')
  return request
}

const answerWith = (state: 'accepted' | 'rejected') =>
  inTime(({ world, account, body }) => {
    const request = requireRequest(world, body.requestId, 'toId', account.userId)
    // Accepting or rejecting a second time is a conflict, unlike withdrawing.
    if (request.state !== 'pending') throw new Refusal(409, 'invalid_state')
    settleRequest(world, request, state)
    return success({ requestId: request.requestId, state })
  })

export const friendRequestRoutes: Routes = {
  'GET /api/v1/friend-requests': inTime(({ world, account, url }) => {
    const isIncoming = url.searchParams.get('direction') === 'incoming'
    // For incoming requests the caller is toId and the person shown is fromId; for the rest it is
    // the other way round.
    const [mine, others] = isIncoming ? (['toId', 'fromId'] as const) : (['fromId', 'toId'] as const)
    // The first filter makes a new array, so sorting doesn't reorder the list in the world.
    const requests = world.friendRequests
      .filter((one) => one[mine] === account.userId)
      .filter(({ state }) => (isIncoming ? state === 'pending' : state !== 'withdrawn'))
      .sort((one, other) => Date.parse(other.updatedAt) - Date.parse(one.updatedAt))
      .flatMap(({ requestId, source, state, updatedAt, ...ids }) => {
        // What is left in ids still has fromId and toId, so ids[others] is the other person's user
        // id.
        const person = world.accounts.get(ids[others])
        const isWanted = person && isMeant(url.searchParams.get('query') ?? '', person)
        // flatMap drops an empty array, which leaves out accounts that are gone or don't match the
        // query.
        return isWanted ? { requestId, ...describePerson(person), source, state, updatedAt } : []
      })
    return success(cutPage(requests, url))
  }),

  'POST /api/v1/friend-requests': inTime(({ world, account, body }) => {
    const { publicUserId, targetUserId } = body
    if (publicUserId === undefined) {
      // Somebody who names themselves goes straight on to askToBeFriends, which refuses with
      // self_friend_forbidden.
      const isSelf = targetUserId === account.userId
      return success(
        askToBeFriends(world, account, isSelf ? account : requirePerson(world, account.userId, targetUserId)),
      )
    }
    const person = [...world.accounts.values()].find((one) => one.publicUserId === publicUserId)
    if (!person) throw new Refusal(404, 'public_user_id_not_found')
    return success(askToBeFriends(world, account, person))
  }),

  'POST /api/v1/friend-requests/accept': answerWith('accepted'),
  'POST /api/v1/friend-requests/reject': answerWith('rejected'),

  /** Withdrawing twice is no error: the first answer may have been lost. */
  'DELETE /api/v1/friend-requests/:requestId': inTime(({ world, account, params }) => {
    const request = requireRequest(world, params.requestId, 'fromId', account.userId)
    if (request.state === 'accepted') throw new Refusal(409, 'friend_request_already_accepted')
    if (request.state === 'rejected') throw new Refusal(409, 'invalid_state')
    // Pending and withdrawn requests both get here, so a repeated call ends in the same answer.
    settleRequest(world, request, 'withdrawn')
    return success({ requestId: request.requestId, state: 'withdrawn' })
  }),
}
