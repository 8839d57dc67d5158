/*
 * Answers who is related to whom, and lets people follow and unfollow each other. Both lists take
 * the related people, filter them by the search text and only then cut a page. Follows are kept in
 * world.follows as ordered pairs of ids, and a new one also plans a possible answer and tells the
 * person followed. Blocks are checked before anything about another person is shown or a follow is
 * stored.
 */
import { showsList } from '../own-account/privacy'
import type { Person } from '../people'
import { areFriends, isBlocked, isFollowing, relatedTo, type RelationTab } from '../relationships'
import { Refusal, success } from '../replies'
import type { Routes } from '../router'
import { findSession } from '../sessions'
import type { World } from '../world'
import { hasTrait } from './neighbourhood'
import { notifyOfFollow } from './notifications/notices'
import { inTime, passTime, planFollowBack } from './plans'

const TABS: readonly string[] = ['mutual', 'following', 'fans', 'friends'] satisfies RelationTab[]
const isTab = (tab: string | null): tab is RelationTab => TABS.includes(tab ?? '')

/** Whom a text means: part of a name or of what they say of themselves. */
export const isMeant = (text: string, { name, bio }: Pick<Person, 'name' | 'bio'>): boolean =>
  `${name} ${bio}`.toLowerCase().includes(text.trim().toLowerCase())

/**
 * Pages count from 1. Of 45 entries at 20 each, page 2 has more to come since 40 < 45, and page 3
 * holds the last five. A page past the end is empty and no error.
 */
export function cutPage<Entry>(entries: readonly Entry[], { searchParams }: URL) {
  // Missing, unreadable or zero values take the fallback, and negative ones become 1, so the slice
  // never starts below 0.
  const read = (name: string, fallback: number): number => Math.max(1, Number(searchParams.get(name)) || fallback)
  const [page, pageSize] = [read('page', 1), read('pageSize', 20)]
  return {
    items: entries.slice((page - 1) * pageSize, page * pageSize),
    page,
    total: entries.length,
    hasMore: page * pageSize < entries.length,
  }
}

export const describePerson = ({ userId, name, bio, avatarUrl }: Person) => ({
  userId,
  displayName: name,
  bio,
  avatarUrl: avatarUrl ?? null,
})

function describeRelated(world: World, viewerId: string, person: Person) {
  const { userId } = person
  const [follows, isFan] = [isFollowing(world, viewerId, userId), isFollowing(world, userId, viewerId)]
  // 'fan' is what remains when the viewer doesn't follow the person. Being friends takes
  // precedence over all three, while canFollowBack looks at the follows alone.
  const state = follows && isFan ? 'mutual' : follows ? 'following' : 'fan'
  return {
    ...describePerson(person),
    relationshipState: areFriends(world, viewerId, userId) ? 'friends' : state,
    canFollowBack: isFan && !follows,
  }
}

/** Somebody whom the viewer may know of. */
export function requirePerson(world: World, viewerId: string, userId: unknown): Person {
  const person = world.accounts.get(String(userId))
  if (!person) throw new Refusal(404, 'profile_not_found', '用户不存在')
  // Here a block is named openly with a 403. The public list of a profile answers the same case
  // with a 404.
  if (isBlocked(world, viewerId, person.userId)) throw new Refusal(403, 'blocked', '该操作受拉黑限制')
  return person
}

export const peopleRoutes: Routes = {
  'GET /api/v1/relationships': inTime(({ world, url, account }) => {
    const [tab, text] = [url.searchParams.get('tab'), url.searchParams.get('query') ?? '']
    if (!isTab(tab)) throw new Refusal(400, 'validation_error')
    // Filtering comes before cutting, so total and hasMore count the matches and not all related
    // people.
    const { items, ...page } = cutPage(
      relatedTo(world, account.userId, tab).filter((person) => isMeant(text, person)),
      url,
    )
    return success({ ...page, items: items.map((person) => describeRelated(world, account.userId, person)) })
  }),

  'GET /api/v1/profiles/:userId/relationships': ({ world, request, url, params }) => {
    // This route also works without a session, so it isn't wrapped in inTime and lets time pass by
    // itself.
    passTime(world)
    const viewerId = findSession(world, request)?.userId ?? ''
    const owner = world.accounts.get(params.userId ?? '')
    // A blocked viewer gets the same answer as for an unknown person, so the reply doesn't reveal
    // the block.
    if (!owner || isBlocked(world, viewerId, owner.userId)) throw new Refusal(404, 'profile_not_found', '用户不存在')
    const [tab, text] = [url.searchParams.get('tab'), url.searchParams.get('query') ?? '']
    if (tab !== 'following' && tab !== 'fans') throw new Refusal(400, 'validation_error')
    // Both the sample trait and the owner's privacy setting must allow it. Owners see their own
    // lists in either case.
    const isShown = !hasTrait(owner.userId, 'hides-lists') && showsList(world, owner.userId, tab)
    if (!isShown && viewerId !== owner.userId) {
      throw new Refusal(403, 'relationship_list_private', '对方的列表不公开')
    }
    const { items, ...page } = cutPage(
      relatedTo(world, owner.userId, tab).filter((person) => isMeant(text, person)),
      url,
    )
    const { userId, name: displayName } = owner
    return success({ ...page, owner: { userId, displayName }, items: items.map(describePerson) })
  },

  /** Following twice is no error. */
  'POST /api/v1/relationships/follow': inTime(({ world, account, body }) => {
    if (body.targetUserId === account.userId) throw new Refusal(400, 'self_follow_forbidden')
    const { userId } = requirePerson(world, account.userId, body.targetUserId)
    // The follower comes first, so each direction is an entry of its own. The route for
    // unfollowing builds the same key, and the two must stay alike.
    const pair = `${account.userId} ${userId}`
    // Asked before the pair is added, or it would never look new. Following again while the pair
    // exists sends no second notice, but following anew after an unfollow does.
    if (!world.follows.has(pair)) {
      planFollowBack(world, account.userId, userId)
      notifyOfFollow(world, account.userId, userId)
    }
    world.follows.add(pair)
    return success({ relationshipId: `follow-${pair.replace(' ', '-')}`, state: 'following' })
  }),

  'DELETE /api/v1/relationships/follow/:userId': inTime(({ world, account, params }) => {
    // Removing a pair that isn't there does nothing and still succeeds. The other person isn't
    // looked up, so a follow can be ended even when one has blocked the other.
    world.follows.delete(`${account.userId} ${params.userId}`)
    return success({ targetUserId: params.userId, following: false })
  }),
}
