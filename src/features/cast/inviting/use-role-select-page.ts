/*
 * Runs the page that invites somebody to the role named in the route's query, through the share
 * panel or as a platform friend. What it shows is mostly one View object: begin fills it from the
 * query, load adds the role and friends, and the video is kept beside it. isCurrent ties the work
 * to the account, so a switch blanks the view and late loads are dropped. Both invite methods look
 * for an obstacle first, create through one shared guard and report in the view's message. Opened
 * with visualSeed=1, the page shows fixed samples and creates nothing.
 */
import { computed, onScopeDispose, shallowRef } from 'vue'
import { captureSessionCurrency, subscribeSessionChanges } from '@/features/account/session-currency'
import { useAdmission } from '@/features/account/use-admission'
import type { PromoVideoMeta } from '@/features/promo/creations/promo-video'
import { readPromoVideo } from '@/features/promo/results/video-reading'
import { useNativeSharePanel } from '@/features/share/panel/use-native-share-panel'
import { listRelationships } from '@/features/social/relations/relationship-page'
import { chineseTextOr } from '@/lib/chinese-text'
import type { PageRecord } from '@/platform/page-host'
import { promoAlternateCovers } from '../share-invitation'
import { createInvitationGuard, type InvitationCreation } from './creation-guard'
import { friendOptionOf, type InviteFriendOption, type InviteRoleOption } from './invite-options'
import { SAMPLE_FRIENDS, SAMPLE_INVITE_ROLES } from './sample-people'
import { sharedInvitation } from './share-invite'

const INCOMPLETE = '缺少服务端作品或角色标识，无法创建邀请'

interface View {
  loading: boolean
  isSample: boolean
  assetId: string
  roleId: string
  roleName: string
  inviteCopy: string
  roles: readonly InviteRoleOption[]
  friends: readonly InviteFriendOption[]
  friendId: string
  isFriendListOpen: boolean
  message: string
}

/**
 * The state at the start and, with loading off and a message, after an account switch. It is
 * shared, so it must not be changed in place.
 */
const BLANK: View = {
  loading: true,
  isSample: false,
  assetId: '',
  roleId: '',
  roleName: '角色',
  roles: [],
  friends: [],
  inviteCopy: '邀请内容以服务端作品和角色记录为准。',
  friendId: '',
  isFriendListOpen: false,
  message: '',
}

const copyFor = (roleName: string): string => `邀请你参演当前作品的「${roleName}」角色。`

/** The page on which somebody is invited for one role that is given. Call it in the page's setup. */
export function useRoleSelectPage() {
  const view = shallowRef(BLANK)
  const film = shallowRef<PromoVideoMeta>()
  const guard = createInvitationGuard()
  const sharing = useNativeSharePanel()
  // Undefined until begin has run, and again after an account switch or once the page is gone.
  let isCurrent: (() => boolean) | undefined
  // The view is a shallowRef, so only a new object is noticed. Assigning to a field of view.value
  // would not update the screen.
  const change = (changes: Partial<View>): void => void (view.value = { ...view.value, ...changes })

  function begin(query: PageRecord['options']): void {
    isCurrent = captureSessionCurrency()
    if (query.visualSeed === '1') {
      const [{ name, roleId }] = SAMPLE_INVITE_ROLES
      const sample = {
        roles: SAMPLE_INVITE_ROLES,
        friends: SAMPLE_FRIENDS,
        roleId,
        roleName: name,
        inviteCopy: copyFor(name),
      }
      return change({ isSample: true, loading: false, ...sample })
    }
    const [assetId = '', roleId = ''] = [query.assetId?.trim(), query.roleId?.trim()]
    // A missing id doesn't stop the load. With an assetId but no roleId, the video and friends are
    // still read, the role list stays empty, and the message says why no invitation can be made.
    change({ assetId, roleId, roleName: query.role || '角色名称未提供', message: assetId && roleId ? '' : INCOMPLETE })
    void load(isCurrent)
  }

  /** The role is there even when neither the video nor the friends can be read. */
  async function load(isOwn: () => boolean): Promise<void> {
    const { assetId, roleId, roleName: name } = view.value
    // Started before the video is awaited, so that both reads run at once. It needs no handler
    // while it waits, because fetchFriends turns a failed read into an empty list.
    const readingFriends = fetchFriends()
    const result = assetId ? await readPromoVideo(assetId) : undefined
    if (!isOwn()) return
    // An answer about another asset is ignored. The film then stays undefined, and sharing goes
    // ahead without its cover.
    if (result?.ok && result.data.assetId === assetId) film.value = result.data
    const friends = await readingFriends
    // Checked a second time because the account may also change while the friends are awaited.
    if (!isOwn()) return
    const roles = roleId ? [{ roleId, name, description: '作品名称未提供' }] : []
    change({ roles, friends, loading: false })
  }

  const isAdmitted = useAdmission(begin)
  onScopeDispose(
    subscribeSessionChanges(() => {
      if (!isCurrent || isCurrent()) return
      // Makes further notifications return early until begin runs again. A load under way keeps
      // its own copy of the check and still sees that it is outdated.
      isCurrent = undefined
      guard.reset()
      film.value = undefined
      // Loading is off because no new read follows. The blank ids also make obstacle stop both
      // ways of inviting.
      view.value = { ...BLANK, loading: false, message: '账号已切换，请返回后重新选择作品。' }
    }),
  )
  onScopeDispose(() => void (isCurrent = undefined))

  function selectRole(name: string): void {
    const { roles, roleId } = view.value
    // Looked up by name. A name that isn't listed changes the name and the text but keeps the
    // present roleId.
    const role = roles.find((one) => one.name === name)
    change({ roleName: name, roleId: role?.roleId ?? roleId, inviteCopy: copyFor(name) })
  }

  /** Why nobody can be invited. */
  function obstacle(ofSample: string): string {
    const { isSample, assetId, roleId } = view.value
    if (isSample) return ofSample
    // An empty string means that nothing stands in the way, so callers can test the result
    // directly.
    return assetId && roleId ? '' : INCOMPLETE
  }

  function messageOf(creation: InvitationCreation & { ok: false }): string {
    return creation.reason === 'refused' ? chineseTextOr(creation.message, '邀请创建失败') : creation.message
  }

  async function inviteWechat(): Promise<void> {
    const message = obstacle('视觉样例不创建或分享真实邀请')
    if (message) return change({ message })
    const { assetId, roleId, roleName: name, inviteCopy: copy } = view.value
    const shown = sharing.capture()
    const creation = await guard.create({ assetId, roleId, roleName: name })
    // An account switch blanks the roleId, so a result that belongs to the former account ends
    // here. A busy guard is passed over in silence, leaving the present message as it is.
    if (view.value.roleId !== roleId || (!creation.ok && creation.reason === 'busy')) return
    // An incomplete creation is let through on purpose: it yields no payload below and so gets the
    // same message as a receipt from which no link can be made.
    if (!creation.ok && creation.reason !== 'incomplete') return change({ message: messageOf(creation) })
    const payload =
      creation.ok &&
      sharedInvitation(creation.receipt, {
        name,
        copy,
        shareCover: film.value,
        alternateCovers: film.value ? promoAlternateCovers(film.value) : [],
      })
    change({ message: payload ? '' : '邀请凭据不完整，未调起微信' })
    // Whoever has looked at something else meanwhile isn't asked with whom to share it.
    if (payload && sharing.isCurrent(shown)) sharing.open(payload)
  }

  async function invitePlatform(): Promise<void> {
    const { friendId, friends, assetId, roleId, roleName } = view.value
    if (!friendId) return change({ message: '请先选择平台好友' })
    const message = obstacle('视觉样例不提交真实邀请')
    if (message) return change({ message })
    // selectFriend stores whatever id it is given, so this is where it is checked against the
    // loaded friends.
    if (!friends.some((friend) => friend.friendId === friendId)) return change({ message: '好友标识无效' })
    // The function itself is kept, because the variable is emptied on an account switch. Called
    // after the request, it tells whether the account is still the same.
    const isOwn = isCurrent
    const creation = await guard.create({ assetId, roleId, roleName, friendId })
    if (!isOwn?.() || (!creation.ok && creation.reason === 'busy')) return
    change({ message: creation.ok ? `邀请已创建：${creation.receipt.invitationId}` : messageOf(creation) })
  }

  return {
    isAdmitted,
    view,
    film,
    sharing,
    sending: guard.sending,
    selectRole,
    inviteWechat,
    invitePlatform,
    context: computed(() => {
      const { roles, friends, roleName: selectedRole, inviteCopy } = view.value
      return { roles, friends, selectedRole, inviteCopy }
    }),
    // Only shows or hides the list; the friends were already read by load.
    togglePlatform: () => change({ isFriendListOpen: !view.value.isFriendListOpen }),
    selectFriend: (friendId: string) => change({ friendId }),
  }
}

async function fetchFriends(): Promise<InviteFriendOption[]> {
  try {
    // A single page of up to 100 is requested, with no further pages after it.
    const { items } = await listRelationships({ tab: 'friends', page: 1, pageSize: 100 })
    return items.map(friendOptionOf)
  } catch {
    // A failed read looks the same as having no friends, which keeps load going and leaves sharing
    // possible.
    return []
  }
}
