/*
 * Lets somebody invite friends by a personal link. Opening asks the server for the person's public
 * id and builds the link; a link in shareUrl is what makes the invitation open. Copying and
 * sending work on that link. Closing clears the link and both busy flags, and it also happens on
 * hide, on back and on a change of visit. Work that has to wait therefore checks afterwards
 * whether its result is still wanted.
 */
import { computed, shallowRef } from 'vue'
import { getConsumerApiClient } from '@/api/consumer-auth'
import { PUBLIC_USER_ID_PATTERN } from '@/features/account/consumer-profile'
import { getConsumerLoginIdentity } from '@/features/account/login-identity'
import { usePageVisit } from '@/features/account/page-visit'
import { withInviteParam } from '@/features/referral/invite-param'
import { currentShareOrigin } from '@/features/referral/referral-scope'
import { buildShareLink } from '@/features/share/share-link'
import { shareOutcomeText } from '@/features/share/share-outcome'
import { dispatchNativeShare, shareWithTimeout } from '@/features/share/share-service'
import { isObjectRecord } from '@/lib/object-record'
import { buildPublicShareUrl } from '@/lib/share-url'
import { writeClipboard } from '@/platform/clipboard'
import { showToast } from '@/platform/messages'
import { onBackRequest, onHide } from '@/platform/page-host'
import { createShareRuntime } from '@/platform/share'

export const REFERRAL_INVITATION = {
  title: '邀请你加入Tavlo',
  subtitle: '邀请好友加入Tavlo，一起创作真实故事',
} as const

const ANSWER_MS = 3500

/** The link that brings friends, in the name of the signed-in person. Fails when it can't be made. */
async function createInvitationLink(): Promise<string> {
  // Taken before the request and compared with the answer below. If the two name different people,
  // no link is made, so friends aren't counted for somebody else.
  const userId = getConsumerLoginIdentity()?.userId
  const { data } = await getConsumerApiClient().request('/api/v1/auth/me', { timeoutMs: ANSWER_MS })
  const account = isObjectRecord(data) ? data : {}
  const origin = currentShareOrigin()
  const code = String(account.publicUserId)
  // Without an origin this stays falsy, which the next check refuses.
  const plain = origin && buildPublicShareUrl('/pages/h5/app-download', { from: 'invite' }, origin)
  if (!userId || account.userId !== userId || !plain || !PUBLIC_USER_ID_PATTERN.test(code)) {
    throw new Error('There is nobody to invite')
  }
  const link = withInviteParam(plain, code)
  // An unchanged link carries no invitation code. It would open, but bring the inviter nothing, so
  // it counts as a failure.
  if (link === plain || !buildShareLink(link, origin)) throw new Error('The link would not count')
  return link
}

/** Invites friends by a link, which is made when it is asked for. */
export function useReferralInvitation() {
  const shareUrl = shallowRef('')
  const isPreparing = shallowRef(false)
  const isSending = shallowRef(false)
  const visit = usePageVisit(close)

  function close(): void {
    shareUrl.value = ''
    isPreparing.value = false
    isSending.value = false
  }
  onHide(close)
  onBackRequest(() => {
    // Read before close() empties the link. Back is reported as used only if there was something
    // to close.
    const wasOpen = shareUrl.value !== ''
    close()
    return wasOpen
  })

  const say = (text: string): void => void showToast({ text })

  return {
    shareUrl,
    isPreparing,
    isSending,
    close,
    isOpen: computed(() => shareUrl.value !== ''),
    async open(): Promise<void> {
      if (isPreparing.value) return
      const isCurrent = visit.capture()
      isPreparing.value = true
      // Whatever goes wrong while the link is made ends as an empty string, and the person gets
      // one message for it.
      const link = await createInvitationLink().catch(() => '')
      // The flag is left alone here, since it may belong to a newer visit by now.
      if (!isCurrent()) return
      isPreparing.value = false
      if (link) shareUrl.value = link
      else say('暂时无法生成邀请链接，请重试')
    },
    async copy(): Promise<void> {
      const isCurrent = visit.capture()
      const isCopied = await writeClipboard(shareUrl.value)
      // The clipboard may answer late, and the message is then kept from a page visit that didn't
      // ask for it.
      if (isCurrent()) say(isCopied ? '链接已复制' : '复制失败，请重试')
    },
    async send(channel: 'wechat-chat' | 'wechat-moments'): Promise<void> {
      // The link is held from the start, so closing while the share is under way can be noticed by
      // comparing.
      const href = shareUrl.value
      if (!href || isSending.value) return
      const isSame = visit.capture()
      const isCurrent = (): boolean => isSame() && shareUrl.value === href
      isSending.value = true
      // The check goes along to the native share, so it can be asked there too. The notifier does
      // nothing because the outcome is told once, below.
      const { share } = shareWithTimeout({
        invoke: (request) => dispatchNativeShare(request, createShareRuntime(), isCurrent),
        notify: () => {},
      })
      const outcome = await share(channel, {
        title: REFERRAL_INVITATION.title,
        summary: REFERRAL_INVITATION.subtitle,
        href,
      })
      // Once the link is gone, close() has already reset isSending, and no late message is shown.
      if (!isCurrent()) return
      isSending.value = false
      // Only a share that was handed off closes the invitation. After another outcome the link
      // stays, ready for a second try.
      if (outcome.kind === 'handed_off') close()
      say(shareOutcomeText(outcome))
    },
  }
}
