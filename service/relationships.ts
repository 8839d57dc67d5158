/*
 * Answers who is related to whom, and makes the changes that touch several relations at once. A
 * relation is kept as a pair of user ids, "one other", and its direction matters: a follow is one
 * pair, a friendship two, one each way. So accepting a request adds both pairs, and a block
 * removes both.
 */
import type { ViewerRelationship } from '@/features/consume/content/profile-page'
import type { Person } from './people'
import type { FriendRequest } from './social/sample-relations'
import type { World } from './world'

/** Who follows, knows and blocks whom: the one place where it is read. */

export type RelationTab = 'mutual' | 'following' | 'fans' | 'friends'

export const isFollowing = (world: World, one: string, other: string): boolean => world.follows.has(`${one} ${other}`)
export const areFriends = (world: World, one: string, other: string): boolean => world.friends.has(`${one} ${other}`)
/** True if either of the two has blocked the other. */
export const isBlocked = (world: World, one: string, other: string): boolean =>
  world.blocks.has(`${one} ${other}`) || world.blocks.has(`${other} ${one}`)

/** The newest come first. */
export function relatedTo(world: World, userId: string, tab: RelationTab): Person[] {
  // The pairs are copied before they are reversed, so the world keeps its order of insertion,
  // which serves as age. Splitting relies on ids without spaces.
  const pairs = [...(tab === 'friends' ? world.friends : world.follows)].reverse().map((pair) => pair.split(' '))
  const ids = pairs.flatMap(([from, to]) => {
    const other = tab === 'fans' ? from : to
    // Fans are read from the other end: the pair "b a" makes b a fan of a, and puts a into what b
    // follows.
    const isTheirs = (tab === 'fans' ? to : from) === userId
    // A mutual relation needs the pair back as well: "a b" lists b for a if "b a" is there too.
    return other && isTheirs && (tab !== 'mutual' || isFollowing(world, other, userId)) ? other : []
  })
  // Ids without an account are dropped, and so are not counted either.
  return ids.flatMap((id) => world.accounts.get(id) ?? [])
}

export const countRelations = (world: World, userId: string) => ({
  followingCount: relatedTo(world, userId, 'following').length,
  followerCount: relatedTo(world, userId, 'fans').length,
})

/**
 * Looks in one direction; a request the other way is not found.
 */
export const findOpenRequest = (world: World, fromId: string, toId: string): FriendRequest | undefined =>
  world.friendRequests.find((one) => one.fromId === fromId && one.toId === toId && one.state === 'pending')

/** What a viewer is to the owner of a profile. */
export function relationshipOf(world: World, viewerId: string, ownerId: string): ViewerRelationship {
  const open = findOpenRequest(world, viewerId, ownerId)
  // A set, so that each of the viewer's friends is looked up directly for the mutual count.
  const theirs = new Set(relatedTo(world, ownerId, 'friends').map(({ userId }) => userId))
  return {
    self: viewerId === ownerId,
    following: isFollowing(world, viewerId, ownerId),
    friend: areFriends(world, viewerId, ownerId),
    outgoingPending: open !== undefined,
    ...(open && { outgoingPendingRequestId: open.requestId }),
    mutualFriendCount: relatedTo(world, viewerId, 'friends').filter(({ userId }) => theirs.has(userId)).length,
  }
}

/**
 * Changes the request in place. Every state but `accepted` leaves the friendships alone.
 */
export function settleRequest(world: World, request: FriendRequest, state: FriendRequest['state']): void {
  Object.assign(request, { state, updatedAt: new Date().toISOString() })
  if (state !== 'accepted') return
  world.friends.add(`${request.fromId} ${request.toId}`)
  world.friends.add(`${request.toId} ${request.fromId}`)
}

/** Ends follows, requests and the friendship between the two. */
export function blockPerson(world: World, one: string, other: string): void {
  // The block itself has a direction, which tells who made it; everything below is undone both
  // ways.
  world.blocks.set(`${one} ${other}`, Date.now())
  for (const pair of [`${one} ${other}`, `${other} ${one}`]) {
    world.follows.delete(pair)
    world.friends.delete(pair)
  }
  for (const [reader, fan] of [
    [one, other],
    [other, one],
  ] as const) {
    // Notices of a follow stay in the list and are marked as withdrawn; other notices from the
    // same person are left as they are.
    for (const notice of world.notices.get(reader) ?? []) {
      const { action, actorId } = notice.interaction ?? {}
      if (action === 'follow' && actorId === fan) notice.isWithdrawn = true
    }
  }
  // Either of them may have asked the other, so both directions are looked up. `withdrawn` closes
  // a request without making a friendship.
  const open = [findOpenRequest(world, one, other), findOpenRequest(world, other, one)]
  for (const request of open) if (request) settleRequest(world, request, 'withdrawn')
}
