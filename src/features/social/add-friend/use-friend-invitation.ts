/*
 * Builds an invitation link for the signed-in user and sends it as a WeChat card. An attempt takes
 * the owner's data from the controller, prepares a thumbnail, shares and then shows the outcome,
 * asking after each wait whether it is still relevant. Leaving the page raises the attempt count,
 * which is one of the things that question depends on.
 */
import { ref } from 'vue'
import type { PageVisit } from '@/features/account/page-visit'
import { withInviteParam } from '@/features/referral/invite-param'
import { currentShareOrigin } from '@/features/referral/referral-scope'
import { shareOutcomeText, type ShareOutcome } from '@/features/share/share-outcome'
import { dispatchNativeShare, shareWithTimeout } from '@/features/share/share-service'
import { prepareWechatThumbnail, runShareMediaTask } from '@/features/share/wechat-thumbnail'
import { buildPublicShareUrl } from '@/lib/share-url'
import { whileSame } from '@/lib/while-same'
import { showToast } from '@/platform/messages'
import { createShareRuntime } from '@/platform/share'
import type { AddFriendController } from './add-friend-controller'

export const ADD_FRIEND_PATH = '/pages/social/add-friend'

/**
 * Wording for two kinds of outcome; the others fall back to shareOutcomeText.
 */
const OUTCOMES: Partial<Record<ShareOutcome['kind'], string>> = {
  failed: '分享失败，请重试',
  unavailable: '此版本暂无法分享到微信',
}

/** The link leads to the user who has sent it. */
function invitationOf(publicUserId: string): string | null {
  // Without an origin or a user number the link is falsy and the result is null, which invite
  // answers with a toast.
  const origin = currentShareOrigin()
  const link =
    origin && publicUserId && buildPublicShareUrl(ADD_FRIEND_PATH, { targetPublicUserId: publicUserId }, origin)
  return link ? withInviteParam(link, publicUserId) : null
}

/** Sends an invitation by WeChat. */
export function useFriendInvitation(visit: PageVisit, { owner, ownerState, isCurrent }: AddFriendController) {
  const isInviting = ref(false)
  let attempts = 0

  function leave(): void {
    attempts += 1
    isInviting.value = false
  }

  async function invite(): Promise<void> {
    if (isInviting.value) return
    const { publicUserId, displayName, avatarUrl } = owner.value
    const isRelevant = whileSame(
      visit.capture(),
      isCurrent,
      () => attempts,
      () => ownerState.value === 'ready' && owner.value.publicUserId,
    )
    const href = invitationOf(publicUserId)
    if (!href || !isRelevant()) return void showToast({ text: '暂时无法生成邀请链接，请重试' })
    isInviting.value = true
    const imageUrl = avatarUrl
      ? await runShareMediaTask(isRelevant, () => prepareWechatThumbnail(avatarUrl, isRelevant))
      : undefined
    // An attempt that was left must not touch isInviting: leave has reset it already, and a newer
    // attempt may have set it to true.
    if (!isRelevant()) return
    const { share } = shareWithTimeout({
      invoke: (request) => dispatchNativeShare(request, createShareRuntime(), isRelevant),
      notify: () => {},
    })
    const card = { title: `添加 ${displayName} 为好友`, summary: '来Tavlo和我一起发现真实故事', href, imageUrl }
    const outcome = await share('wechat-chat', card)
    if (!isRelevant()) return
    // Has to follow the last check, because it raises attempts, on which isRelevant depends.
    leave()
    showToast({ text: OUTCOMES[outcome.kind] ?? shareOutcomeText(outcome) })
  }

  return { isInviting, invite, leave }
}
