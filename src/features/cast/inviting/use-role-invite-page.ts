/*
 * Runs the page on which an author picks a video and a role, then invites somebody through the
 * share panel or as a platform friend. useRoleInvitation holds the selection; added here are the
 * invitation text, the friend list, the panel and the start from the route's query. Once admitted,
 * begin loads the works and selects what the query asked for, and showing the page again reloads
 * them if the videos are back to idle. Before the panel opens or the text is replaced, captureRole
 * tells whether the same role is still selected. In sample mode nothing is loaded or created.
 */
import { computed, ref, watch } from 'vue'
import { useAdmission } from '@/features/account/use-admission'
import { requireConsumerSession } from '@/features/account/session-guard'
import { requestTextSuggestions } from '@/features/create/stories/novel/request-text-suggestions'
import { useNativeSharePanel } from '@/features/share/panel/use-native-share-panel'
import { currentRouteForRedirect } from '@/lib/routes/login-redirect'
import { titleInMarks } from '@/lib/work-title'
import { showToast } from '@/platform/messages'
import { onShow, usePage, type PageRecord } from '@/platform/page-host'
import type { InviteWorkSelection } from './invite-options'
import { fetchPromoCovers, sharedInvitation } from './share-invite'
import { useRoleInvitation } from './use-role-invitation'

/**
 * Gives an empty string until a role is picked, because `&&` returns the empty name. The title
 * falls back only when it is undefined.
 */
const invitationCopyOf = (title = '这支宣发视频', roleName = ''): string =>
  roleName && `邀请你参演${titleInMarks(title)}中的「${roleName}」角色。`

/** The page on which an author invites people to act in a promo video. `closeOverlays` closes what its screen has open. */
export function useRoleInvitePage(closeOverlays: () => void) {
  const isSample = ref(false)
  const isFriendListOpen = ref(false)
  const isWriting = ref(false)
  const copy = ref('')
  const sharing = useNativeSharePanel()
  // Runs on each change of the selection. A panel left open would go on offering the link made for
  // the former role.
  const invitation = useRoleInvitation(() => {
    sharing.close()
    isFriendListOpen.value = false
    closeOverlays()
  })
  const { promo, role, stories, canInvite, friendId, assetId, roleId } = invitation

  // Watches the ids rather than the video and role objects, so reading the lists again doesn't
  // overwrite a generated text. Such a text lasts until another video or role is picked.
  watch([assetId, roleId], () => void (copy.value = invitationCopyOf(promo.value?.title, role.value?.name)))

  /** The video and the role that the page was opened for. */
  const asked = { assetId: '', roleId: '' }

  // A role the user has already picked wins over the one asked for. An asked id that is empty or
  // not listed needs no test here, as selectRole ignores it.
  function selectAskedRole(): void {
    if (asked.assetId === assetId.value && !roleId.value) invitation.selectRole(asked.roleId)
  }

  async function loadPromos(preselected = ''): Promise<void> {
    // Has to be awaited: with a preselected video this also reads its roles, and a role can be
    // selected only once it is listed.
    await invitation.loadPromos(preselected)
    selectAskedRole()
  }

  async function loadRoles(): Promise<void> {
    // Picks the present video once more, because selectPromo is what reads the roles. This is how
    // a failed read is repeated.
    await invitation.selectPromo(assetId.value)
    selectAskedRole()
  }

  function loadWorks(preselected?: string): void {
    void loadPromos(preselected)
    void invitation.loadStories()
  }

  function begin(query: PageRecord['options']): void {
    isSample.value = query.visualSeed === '1'
    if (isSample.value) return
    // A missing parameter becomes an empty string, which further on means that nothing was asked
    // for.
    asked.assetId = query.assetId?.trim() ?? ''
    asked.roleId = query.roleId?.trim() ?? ''
    loadWorks(asked.assetId)
  }

  const isAdmitted = useAdmission(begin)
  const page = usePage()
  onShow(() => {
    // The order matters: the session is checked only after admission, so showing the page earlier
    // than that has no effect.
    if (!isAdmitted.value || !requireConsumerSession(currentRouteForRedirect(page)) || isSample.value) return
    // Another account has taken over while the page was hidden.
    if (invitation.promoPhase.value === 'idle') loadWorks()
  })

  /** Whether the same role is still being given, and the page still shown. */
  function captureRole(): () => boolean {
    const [shown, video, chosen] = [sharing.capture(), assetId.value, roleId.value]
    return () => sharing.isCurrent(shown) && assetId.value === video && roleId.value === chosen
  }

  async function inviteWechat(): Promise<void> {
    if (isSample.value) return void showToast({ text: '视觉样例不创建或分享真实邀请' })
    // Taken before the request, since the selection may point elsewhere by the time the receipt
    // arrives.
    const [video, chosen, isCurrent] = [promo.value, role.value, captureRole()]
    if (!video || !chosen) return
    // Null covers both a failure and an outdated selection. Where there is something to tell,
    // create has already put it in the invitation's message.
    const receipt = await invitation.create()
    if (!receipt || !isCurrent()) return
    const payload = sharedInvitation(receipt, {
      name: chosen.name,
      copy: copy.value,
      shareCover: video,
      alternateCovers: stories.value.filter(({ versionId }) => versionId && versionId === video.novelVersionId),
      // Passed as a function, so building the payload doesn't read the video.
      loadShareCovers: () => fetchPromoCovers(video.assetId),
    })
    if (payload) sharing.open(payload)
    else showToast({ text: '邀请信息暂不可用，请核对后重试' })
  }

  async function invitePlatform(): Promise<void> {
    if (isSample.value) return void showToast({ text: '视觉样例不提交真实邀请' })
    if (!friendId.value) return void showToast({ text: '请先选择平台好友' })
    if (await invitation.create(friendId.value)) showToast({ text: '定向邀请已创建' })
  }

  async function regenerateCopy(): Promise<void> {
    if (isSample.value || isWriting.value || !canInvite.value) return
    const isCurrent = captureRole()
    isWriting.value = true
    const title = promo.value?.title ?? '宣发视频'
    const metadata = { title, summary: `邀请参演「${role.value?.name ?? ''}」角色`, tags: [] }
    const result = await requestTextSuggestions({
      kind: 'share-copy',
      generationScene: 'promo.invite_copy',
      metadata,
    })
    // Released before the check below; otherwise changing the role during the request would leave
    // isWriting set and block further attempts.
    isWriting.value = false
    if (!isCurrent()) return
    // A failed request, an empty list and an empty text end alike: the present copy stays and a
    // toast is shown.
    const text = result.ok ? result.items[0]?.text : ''
    if (text) copy.value = text
    else showToast({ text: '邀请文案暂未生成，请稍后再试' })
  }

  function togglePlatform(): void {
    isFriendListOpen.value = !isFriendListOpen.value
    // Friends are read on the first opening, and again once a reset has put the list back to idle.
    // Opening it after a failure doesn't retry.
    if (isFriendListOpen.value && invitation.friendPhase.value === 'idle') void invitation.loadFriends()
  }

  const selection = computed<InviteWorkSelection>(() => ({
    kind: invitation.kind.value,
    stories: stories.value,
    storyPhase: invitation.storyPhase.value,
    videos: invitation.promos.value,
    promoPhase: invitation.promoPhase.value,
    story: invitation.story.value,
    promo: promo.value,
    hasMoreStories: invitation.storyCursor.value !== null,
  }))
  const context = computed(() => ({
    roles: invitation.roles.value,
    friends: invitation.friends.value,
    inviteCopy: copy.value,
  }))

  return {
    isAdmitted,
    isSample,
    isFriendListOpen,
    isWriting,
    sharing,
    invitation,
    selection,
    context,
    loadRoles,
    /** What the page was opened for is selected as soon as it can be read. */
    retryPromos: () => loadPromos(invitation.kind.value === 'promo' && !assetId.value ? asked.assetId : ''),
    inviteWechat,
    invitePlatform,
    regenerateCopy,
    togglePlatform,
  }
}
