/*
 * Builds all that the page of a user shows and does, from separate parts for loading, relations,
 * blocking, premieres, sharing and messages. Loading owns userId and profile; the other parts read
 * them through getters, so they see the current values. When loading starts, takes a page or
 * resets, its callbacks pass that on to the other parts. The page's load hook sets the user and
 * starts the first read, and later shows either settle an open question about a relation or read
 * again.
 */
import { computed } from 'vue'
import { getAccountState } from '@/features/account/account-state'
import { navigateRequiringSession } from '@/features/account/session-guard'
import { useVisitor } from '@/features/account/use-visitor'
import type { ProfileWork } from '@/features/consume/content/profile-page'
import { useNativeSharePanel } from '@/features/share/panel/use-native-share-panel'
import { buildProfileLink } from '@/features/share/profile-link'
import { withQuery } from '@/lib/query'
import { showToast } from '@/platform/messages'
import { goBackOrSwitchTab, onHide, onLoad, onShow, openPage, usePageWays } from '@/platform/page-host'
import { useDirectConversation } from '../inbox/use-direct-conversation'
import type { RelationAction } from '../relations/relation-action'
import { useProfileBlock } from './profile-block'
import { useProfileLoading } from './profile-loading'
import { createProfileOpenings } from './profile-openings'
import { useProfileRelations } from './profile-relations'
import { createPublicPremiereList, type PublicPremiereItem } from './public-premieres'

/** The page of any user, as anybody sees it. Call it in the page's setup. */
export function useUserProfilePage() {
  const ways = usePageWays()
  const premieres = createPublicPremiereList()
  const sharing = useNativeSharePanel()
  const direct = useDirectConversation()
  // Kept apart from hasBeenShown: this one turns false on each hide, the other stays true after
  // the first show.
  let isShown = false
  let hasBeenShown = false

  // The callbacks name relations and block, which are declared further down. They must not run
  // before setup has passed those lines, or the access would throw.
  const loading = useProfileLoading({
    begin: () => void block.read(),
    take: (page) => relations.take(page),
    reset(userId) {
      relations.reset()
      block.reset()
      premieres.reset(userId)
      sharing.close()
    },
  })
  const { userId, profile, phase, nameHint } = loading
  // The server's word is enough, and so is a match with the account id, which works before a
  // profile has come. An empty userId matches nobody, so a page without one does not pass for
  // one's own.
  const isSelf = computed(
    () =>
      profile.value?.viewerRelationship?.self === true ||
      (userId.value !== '' && userId.value === getAccountState().getAccountId()),
  )
  // The fallbacks use || and not ??, so a name of blanks gives way to the name from the link, and
  // that to a general word.
  const displayName = computed(() => profile.value?.displayName.trim() || nameHint.value || '用户')
  const relations = useProfileRelations(
    loading,
    () => isSelf.value,
    () => displayName.value,
  )
  const openings = createProfileOpenings(loading.captureScope)
  const block = useProfileBlock({
    userId: () => userId.value,
    displayName: () => displayName.value,
    captureScope: loading.captureScope,
  })

  // The id must be set before load, which reads it. The name from the link fills the title until
  // the profile arrives.
  onLoad((query) => {
    userId.value = query.userId ?? ''
    nameHint.value = query.name?.trim() ?? ''
    // Premieres get their user here as well as in the loading reset, so they can be asked for from
    // the start.
    premieres.reset(userId.value)
    void loading.load({ mayShowKnown: true })
  })

  useVisitor({
    // A hidden page reads once it is shown.
    read: () => void (isShown && loading.load()),
    forget: loading.clear,
  })

  onShow(() => {
    isShown = true
    const isFirst = !hasBeenShown
    hasBeenShown = true
    // The load hook has already started the first read; another one here would ask twice.
    if (isFirst) return
    // An undo whose result is unknown is settled first. Otherwise the profile is read again,
    // unless a relation action is still running, whose result a fresh read could cross.
    if (relations.unresolved.value) void relations.settle()
    else if (!relations.isBusy()) void loading.load()
  })
  // Hiding drops the question whether to undo a relation, so it does not wait there on return.
  onHide(() => {
    isShown = false
    relations.cancelRemoval()
    openings.leave()
  })

  async function message(): Promise<void> {
    // The chain stops early: a conversation is looked for only while the page is shown and acting
    // is allowed. The result is then an id or something falsy, and the latter opens nothing.
    const conversationId = isShown && relations.mayAct() && (await direct.find(userId.value))
    if (conversationId) await ways.open('/pages/social/chat-thread', { conversationId })
  }

  function share(): void {
    const shareUrl = buildProfileLink(userId.value)
    if (!shareUrl) return void showToast({ text: '暂时无法分享主页' })
    // The profile may still be null. The card then goes without number and picture, but keeps its
    // title and link.
    const { publicUserId, avatarUrl } = profile.value ?? {}
    sharing.open({
      kindLabel: '名片',
      title: `${displayName.value}的主页`,
      shareUrl,
      subtitle: publicUserId ? `Tavlo号：${publicUserId}` : '',
      posterSource: avatarUrl ?? undefined,
    })
  }

  // The text for a relation in doubt, empty when there is none. An unresolved undo comes first and
  // names which one it was. The general text appears only when nothing is confirmed and no read is
  // running, so an ordinary load does not show it.
  const recovery = computed(() => {
    const { unresolved } = relations
    if (unresolved.value) return unresolved.value.kind === 'follow' ? '取关结果待确认' : '撤回结果待确认'
    return loading.isConfirmed.value || loading.isAsking.value ? '' : '关系状态暂未确认'
  })

  /** What the screen shows of how the two stand. */
  const relation = computed(() => {
    const { follow, friend, removing, unresolved, isRechecking } = relations
    // Undefined when the profile says nothing of the viewer, as for a guest. relationshipKnown is
    // then false and the count of mutual friends stays undefined instead of becoming 0.
    const known = profile.value?.viewerRelationship
    // After a lost answer it is still under way, until the server has told what became of it.
    const isPending = ({ phase: now }: RelationAction): boolean =>
      now === 'submitting' || (now === 'unknown' && isRechecking.value)
    // Locked and busy differ. Locked means the relation is unconfirmed or an undo is unresolved;
    // busy means that a recheck or a removal is running now. After a failed recheck the buttons
    // are locked but not busy, so the user can ask again.
    return {
      isSelf: isSelf.value,
      isBlocked: block.isBlocked.value,
      isUnblocking: block.isUnblocking.value,
      relationshipKnown: Boolean(known),
      mutualFriendCount: known?.mutualFriendCount,
      isFriend: friend.value.phase === 'accepted',
      followPending: isPending(follow.value),
      followed: follow.value.phase === 'following',
      friendPending: isPending(friend.value),
      friendRequested: friend.value.phase === 'pending',
      messagePending: direct.openingUserId.value !== '',
      removingRelation: removing.value,
      relationshipLocked: !loading.isConfirmed.value || unresolved.value !== null,
      relationshipRecovery: recovery.value,
      relationshipRecoveryBusy: isRechecking.value || removing.value !== null,
    }
  })

  const leave = () => goBackOrSwitchTab('/pages/consume/home')

  // Compares the work's own owner too, since a profile may list a work whose owner is not the
  // person of the page.
  const isOwnWork = ({ ownerUserId }: ProfileWork): boolean =>
    isSelf.value || ownerUserId === getAccountState().getAccountId()

  return {
    userId,
    profile,
    phase,
    displayName,
    relation,
    sharing,
    isSelf,
    errorMessage: loading.errorMessage,
    removal: relations.asked,
    premieres: premieres.state,
    retry: loading.restart,
    follow: () => relations.tap('follow'),
    befriend: () => relations.tap('friend'),
    confirmRemoval: relations.confirmRemoval,
    cancelRemoval: relations.cancelRemoval,
    unblock: block.unblock,
    // One button for both kinds of doubt: an unresolved undo is settled, anything else is read
    // again.
    recheck: () => (relations.unresolved.value ? relations.settle() : loading.load()),
    message,
    share,
    back: () => void leave(),
    leaveBlocked: () => void ways.close(leave),
    openWork: (card: ProfileWork) => openings.openWork(card, isOwnWork(card)),
    openPremiere: (premiere: PublicPremiereItem) => openings.openPremiere(premiere, isSelf.value),
    // With an empty list this asks for the first page, with 3 items already there for the next
    // one. A failed read is repeated in either case.
    loadPremieres: (): Promise<void> => premieres.load(premieres.state.value.items.length > 0),
    openRelationships(tab: 'following' | 'fans'): void {
      // On one's own page the id is left empty; on another's it says whose lists to open.
      void openPage('/pages/social/relationship-center', { tab, userId: isSelf.value ? '' : userId.value })
    },
    openCode(): void {
      // Without a public id there is no card to show, so the tap does nothing.
      if (!profile.value?.publicUserId) return
      const viewed = withQuery('/pages/social/user-profile-qr', { userId: userId.value })
      void navigateRequiringSession(isSelf.value ? '/pages/social/my-qr-code' : viewed)
    },
  }
}
