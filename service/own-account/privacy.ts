/*
 * Answers from the owner's stored privacy choices whether their page, their messages or their
 * lists are open to others. It only reads, and callers have to act on the answer.
 */
import { areFriends, isFollowing } from '../relationships'
import type { World } from '../world'
import { settingsOf } from './account-settings'

/** Whether somebody may see the page of another one. */
export function mayVisit(world: World, viewerId: string | undefined, ownerId: string): boolean {
  const { profileVisibility } = settingsOf(world, ownerId).privacy
  if (viewerId === ownerId || profileVisibility === 'everyone') return true
  // A visitor without an account has no id and so can't pass as a friend.
  return profileVisibility === 'friends' && viewerId !== undefined && areFriends(world, viewerId, ownerId)
}

export function mayWriteTo(world: World, senderId: string, otherId: string): boolean {
  const { dmPermission } = settingsOf(world, otherId).privacy
  const isMutual = isFollowing(world, senderId, otherId) && isFollowing(world, otherId, senderId)
  // Off comes first, as it shuts out friends too.
  if (dmPermission === 'off') return false
  return (
    dmPermission === 'everyone' ||
    areFriends(world, senderId, otherId) ||
    (dmPermission === 'mutual_friends' && isMutual)
  )
}

export function showsList(world: World, ownerId: string, tab: 'following' | 'fans'): boolean {
  const { followFansVisibility } = settingsOf(world, ownerId).privacy
  // The tab fans matches all and fans_only. Private matches neither tab.
  return followFansVisibility === 'all' || followFansVisibility === `${tab}_only`
}
