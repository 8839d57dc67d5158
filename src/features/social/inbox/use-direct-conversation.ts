import { readonly, shallowRef } from 'vue'
import { usePageVisit } from '@/features/account/page-visit'
import { chineseTextOr } from '@/lib/chinese-text'
import { showToast } from '@/platform/messages'
import { onHide } from '@/platform/page-host'
import { createDirectConversation } from './inbox-api'
import { findListedWith } from './inbox-lists'
import { partners } from './partners'

/** Without an answer, a conversation opens that is known. */
const findKnown = (userId: string): string | undefined =>
  findListedWith(userId)?.conversationId ?? partners.all().find(([, partner]) => partner.value?.userId === userId)?.[0]

/** For a page from which somebody can be written to. Call it in the page's setup. */
export function useDirectConversation(tell = (text: string): void => void showToast({ text })) {
  /** The person whose conversation is being opened; only one can be at a time. */
  const openingUserId = shallowRef('')
  const giveUp = (): void => void (openingUserId.value = '')
  const visit = usePageVisit(giveUp)
  onHide(giveUp)

  return {
    openingUserId: readonly(openingUserId),
    /** The conversation with them. Null when it can't be opened, which a toast says, and when the page was left meanwhile. */
    async find(userId: string): Promise<string | null> {
      if (openingUserId.value) return null
      const isWanted = visit.capture()
      openingUserId.value = userId
      const result = await createDirectConversation(userId)
      if (!isWanted()) return null
      giveUp()
      const conversationId = result.ok ? result.data.conversationId : result.retryable && findKnown(userId)
      if (conversationId) {
        partners.of(conversationId).value ??= { userId }
        return conversationId
      }
      if (!result.ok) tell(chineseTextOr(result.message, '私信暂时无法打开，请重试'))
      return null
    },
  }
}
