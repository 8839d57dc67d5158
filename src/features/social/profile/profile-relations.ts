/*
 * Runs following, friend requests and their removal for the profile on the screen. A tap either
 * begins an action or, when it is already done, puts a removal into asked, which confirmRemoval
 * carries out. After an unclear answer the profile is fetched again and handed to loading.take,
 * and the outcome is told from what is known then. Scopes captured before each request keep late
 * answers from touching another profile or session. A removal that stays unclear waits in
 * unresolved and blocks further taps until a recheck settles it.
 */
import { ref, shallowRef } from 'vue'
import { requireConsumerSession } from '@/features/account/session-guard'
import { tellFailure } from '@/features/account/tell-failure'
import type { PublicProfilePage, ViewerRelationship } from '@/features/consume/content/profile-page'
import { fetchPublicProfile, invalidateProfileCache } from '@/features/consume/content/public-profile'
import { chineseTextOr } from '@/lib/chinese-text'
import { withQuery } from '@/lib/query'
import { usePageWays } from '@/platform/page-host'
import { followUser, unfollowUser } from '../relations/follows'
import { createFriendRequest, withdrawFriendRequest } from '../relations/friend-requests'
import {
  beginRelationAction,
  initialRelationAction,
  settleFollowAction,
  settleFriendRequestAction,
  type RelationAction,
} from '../relations/relation-action'
import type { RelationshipFailure } from '../relations/relationship-failure'
import type { ProfileLoading } from './profile-loading'

type Kind = 'follow' | 'friend'

/** Something to be undone: one has stopped following, or takes back a request. */
export interface RelationRemoval {
  kind: Kind
  /**
   * The friend request to withdraw; null when it is a follow that ends.
   */
  requestId: string | null
  /**
   * Tells whether the session and profile are still those for which the removal was asked.
   */
  isCurrent(): boolean
}

const WORDS = {
  follow: { done: '已关注', doubt: '关注结果未知', undone: '已取消关注' },
  friend: { done: '好友申请已发送', doubt: '申请结果未知', undone: '已撤回申请' },
} as const
/**
 * The phase in which an action counts as done. A further tap in it asks for removal instead of
 * sending again.
 */
const DONE = { follow: 'following', friend: 'pending' } as const

/** For who has left the page: the problem, unless it stands as wished all the same, since only the answer was lost. */
async function unlessDone(
  problem: string | undefined,
  kind: Kind,
  userId: string,
  isWished: boolean,
): Promise<string | undefined> {
  // isWished is true after following or asking and false after a removal. If an unfollow's answer
  // was lost but following is now false, false === false and no problem is left.
  if (!problem) return undefined
  invalidateProfileCache(userId)
  const profile = await fetchPublicProfile(userId)
  const known = profile.ok && profile.data.viewerRelationship
  if (!known) return problem
  // A friendship also counts as a request that stands, since the other side may have accepted
  // meanwhile.
  const stands = kind === 'follow' ? known.following : known.outgoingPending || known.friend
  return stands === isWished ? undefined : problem
}

/** Follows, asks, and takes both back. The buttons end at what the server holds, also after a lost answer. */
export function useProfileRelations(loading: ProfileLoading, isSelf: () => boolean, displayName: () => string) {
  const { toast, isHere } = usePageWays()
  const { userId } = loading
  const fresh = (kind: Kind): RelationAction =>
    initialRelationAction({ kind: kind === 'follow' ? 'follow' : 'friend-request', subjectId: userId.value })
  // Shallow refs react only when the whole state is replaced, so updates here copy the object
  // instead of changing a field.
  const actions = { follow: shallowRef(fresh('follow')), friend: shallowRef(fresh('friend')) }
  const { follow, friend } = actions
  const removing = ref<Kind | null>(null)
  const asked = shallowRef<RelationRemoval | null>(null)
  const unresolved = shallowRef<RelationRemoval | null>(null)
  const isRechecking = ref(false)

  // Both kinds share this: while a follow is being sent, the friend button waits too, and the
  // other way round.
  const isBusy = (): boolean =>
    removing.value !== null ||
    isRechecking.value ||
    [follow, friend].some((action) => action.value.phase === 'submitting')

  const succeed = (text: string): void => toast({ text, icon: 'success' })

  function reset(): void {
    follow.value = fresh('follow')
    friend.value = fresh('friend')
    asked.value = unresolved.value = removing.value = null
    isRechecking.value = false
  }

  function take({ viewerRelationship: known }: PublicProfilePage): void {
    // Without a relationship in the profile nothing may linger from before, so both start afresh.
    if (!known) {
      follow.value = fresh('follow')
      friend.value = fresh('friend')
      return
    }
    // The server may report a pending request without its id. The id known so far is then kept,
    // because askToRemove can't offer a withdrawal without one.
    const before = friend.value.phase === 'pending' ? friend.value.serverRequestId : null
    follow.value = { ...follow.value, phase: known.following ? 'following' : 'idle' }
    friend.value = {
      ...friend.value,
      phase: known.friend ? 'accepted' : known.outgoingPending ? 'pending' : 'idle',
      serverRequestId: known.outgoingPending ? (known.outgoingPendingRequestId ?? before) : null,
    }
  }

  /** Whether the viewer may do something here. Guests are on their way to the sign-in then. */
  function mayAct(): boolean {
    // Refuses quietly when the profile was loaded for another session or is one's own. This comes
    // first, so that nobody is sent to the sign-in for nothing.
    if (!loading.isSameViewer() || isSelf()) return false
    if (userId.value) return requireConsumerSession(withQuery('/pages/consume/user-profile', { userId: userId.value }))
    toast({ text: '当前为展示资料，暂无可提交的用户标识' })
    return false
  }
  // isConfirmed is also true without a session, so the relationship itself must be there too.
  const mayChange = (): boolean =>
    mayAct() && loading.isConfirmed.value && Boolean(loading.profile.value?.viewerRelationship)

  /** Gives what went wrong, if anything did. */
  function tellOutcome(kind: Kind): string | undefined {
    const { phase, message } = actions[kind].value
    // Reads the phase as it stands now, so the caller has to settle or refresh the state first.
    if (phase === DONE[kind]) return void succeed(WORDS[kind].done)
    // Both have asked each other.
    if (phase === 'accepted') return void toast({ text: '你们已经是好友' })
    return chineseTextOr(message, WORDS[kind].doubt)
  }

  async function tap(kind: Kind): Promise<void> {
    // mayChange comes last, as it can lead to the sign-in or show a toast; a busy or waiting page
    // ignores the tap before that.
    if (asked.value || unresolved.value || isBusy() || !mayChange()) return
    const action = actions[kind]
    if (action.value.phase === DONE[kind]) return askToRemove(kind)
    const begun = beginRelationAction(action.value)
    if (!begun.ok) return
    action.value = begun.state
    await tellFailure(displayName(), relate(kind))
  }

  /** Gives what went wrong, if anything did. The viewer may have left the page by then, and believe that it is done. */
  async function relate(kind: Kind): Promise<string | undefined> {
    const action = actions[kind]
    // Captured before the request. captureLoad also outdates loads already on their way, whose
    // answers would show the state before this action.
    const [id, isCurrent, isNewest] = [userId.value, loading.captureScope(), loading.captureLoad()]
    const result = await (kind === 'follow' ? followUser(id) : createFriendRequest(id))
    // A duplicate isn't a failure: the relation may already stand as wished, which the fetch below
    // finds out.
    const hasFailed = !result.ok && result.kind !== 'duplicate'
    const problem = hasFailed ? chineseTextOr(result.message, WORDS[kind].doubt) : undefined
    // The page has moved on, so its state is left alone and only a problem that really remains is
    // reported.
    if (!isCurrent()) return unlessDone(problem, kind, id, true)
    action.value = (kind === 'follow' ? settleFollowAction : settleFriendRequestAction)(action.value, result)
    invalidateProfileCache(id)
    // Only the server knows how it stands after a lost answer, or when both have asked each other.
    const isOpen = !result.ok && ['unknown', 'duplicate'].includes(result.kind)
    if (!isOpen) tellOutcome(kind)
    // A clear failure or a sent friend request ends here. A successful follow goes on to fetch the
    // profile again, without marking it as a recheck.
    if (!isOpen && !(result.ok && kind === 'follow')) return problem
    isRechecking.value = isOpen
    const profile = await fetchPublicProfile(id)
    if (!isCurrent()) return unlessDone(problem, kind, id, true)
    isRechecking.value = false
    // A newer load may have overtaken this one; its profile then stays.
    if (isNewest()) loading.take(profile)
    // If loading.take found the person gone, the phase is "error" and the page already says so.
    return isOpen && loading.phase.value === 'ready' ? tellOutcome(kind) : undefined
  }

  function askToRemove(kind: Kind): void {
    const requestId = kind === 'friend' ? friend.value.serverRequestId : null
    // A follow needs no id. A friend request without one can't be withdrawn, so the viewer is told
    // instead of asked.
    if (kind === 'follow' || requestId) asked.value = { kind, requestId, isCurrent: loading.captureScope() }
    else toast({ text: '暂时无法核对这条申请，请重新进入主页后再试' })
  }

  // While the question was open the state may have changed: the request can have been accepted or
  // replaced by one with another id.
  const isStillThere = ({ kind, requestId }: RelationRemoval): boolean =>
    actions[kind].value.phase === DONE[kind] && (kind === 'follow' || friend.value.serverRequestId === requestId)

  async function confirmRemoval(): Promise<void> {
    const removal = asked.value
    // Cleared before the checks, so the question closes even if nothing is removed.
    asked.value = null
    if (!removal?.isCurrent() || unresolved.value || isBusy() || !mayChange() || !isStillThere(removal)) return
    removing.value = removal.kind
    // Called only for its effect: profiles still on their way from before the removal no longer
    // count.
    loading.captureLoad()
    await tellFailure(displayName(), remove(removal))
  }

  /** Gives what went wrong, if anything did. */
  async function remove(removal: RelationRemoval): Promise<string | undefined> {
    const { kind, requestId, isCurrent } = removal
    const id = userId.value
    const result = await (requestId ? withdrawFriendRequest(requestId) : unfollowUser(id))
    // For who has left, a clear success needs nothing more; a failure is compared with what the
    // server holds.
    if (!isCurrent()) return result.ok ? undefined : unlessDone(result.message, kind, id, false)
    if (result.ok) {
      actions[kind].value = fresh(kind)
      // Freed before the profile is read again, so the buttons don't wait for the new numbers.
      removing.value = null
      succeed(WORDS[kind].undone)
      await readAgain(isCurrent)
      return undefined
    }
    // The request can't be withdrawn any more, because it has become a friendship.
    if (result.kind === 'already-accepted') friend.value = { ...friend.value, phase: 'accepted' }
    else if (result.kind === 'unknown') unresolved.value = removal
    // Example: an unfollow's answer is lost and the removal becomes unresolved. The recheck finds
    // following false and clears it, and tellRemoval then says 已取消关注 instead of reporting a
    // failure.
    const known = await recheck(removal)
    if (!isCurrent()) return unlessDone(result.message, kind, id, false)
    removing.value = null
    // While the removal is still unresolved and the viewer is here, unresolved itself carries the
    // news, so no second message is returned.
    const isShown = unresolved.value !== null && isHere()
    return !isShown && loading.phase.value === 'ready' ? tellRemoval(kind, result, known) : undefined
  }

  /** Their numbers have changed. */
  async function readAgain(isCurrent: () => boolean): Promise<void> {
    invalidateProfileCache(userId.value)
    const isNewest = loading.captureLoad()
    const result = await fetchPublicProfile(userId.value)
    if (isCurrent() && isNewest()) loading.take(result)
  }

  /** Gives what went wrong, if anything did. */
  function tellRemoval(kind: Kind, result: RelationshipFailure, known: ViewerRelationship | null): string | undefined {
    const isFriend = result.kind === 'already-accepted' || (kind === 'friend' && known?.friend)
    if (isFriend) return '对方已通过好友申请'
    // Compared with false on purpose: when the recheck brought nothing, known is null and the
    // failure message must stand.
    if (kind === 'follow' && known?.following === false) return void toast({ text: WORDS.follow.undone })
    // The request is gone without a friendship, which doesn't prove that this withdrawal ended it,
    // so the text stays neutral.
    if (kind === 'friend' && known?.outgoingPending === false) return void toast({ text: '好友申请状态已更新' })
    return result.message
  }

  async function recheck(removal: RelationRemoval): Promise<ViewerRelationship | null> {
    invalidateProfileCache(userId.value)
    const result = await fetchPublicProfile(userId.value)
    if (!removal.isCurrent()) return null
    const known = loading.take(result)?.viewerRelationship ?? null
    // Only a known relationship settles the matter; after a failed fetch the removal stays
    // unresolved and settle can be called again.
    if (known && unresolved.value === removal) unresolved.value = null
    return known
  }

  /** Finds out what has become of something that was taken back. */
  async function settle(): Promise<void> {
    const removal = unresolved.value
    if (!removal || isBusy()) return
    isRechecking.value = true
    await recheck(removal)
    // After a change of scope the flag is left alone, since it may by then belong to another
    // profile's recheck.
    if (removal.isCurrent()) isRechecking.value = false
  }

  return {
    follow,
    friend,
    removing,
    asked,
    unresolved,
    isRechecking,
    isBusy,
    mayAct,
    take,
    reset,
    tap,
    confirmRemoval,
    settle,
    // Only drops the question; nothing has been sent yet at that point.
    cancelRemoval: () => void (asked.value = null),
  }
}
