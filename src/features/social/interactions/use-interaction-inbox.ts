/*
 * Joins the two lists, the reply and the actions on a row into the state of one page. An action
 * that leads somewhere opens the page first and marks the row as read only once that has worked.
 * Showing the page selects the current tab again, which reloads what is old; hiding it closes the
 * reply and stops the lists. A change of account forgets the reply and, if the page is on show,
 * loads the lists for the new one.
 */
import { computed } from 'vue'
import { usePageVisit } from '@/features/account/page-visit'
import { navigateToLogin } from '@/features/account/session-guard'
import { chineseTextOr } from '@/lib/chinese-text'
import { withQuery } from '@/lib/query'
import { showToast } from '@/platform/messages'
import { onHide, onShow, openPage } from '@/platform/page-host'
import { markNotificationRead } from '../inbox/inbox-api'
import { knownReads } from '../inbox/known-reads'
import { useDirectConversation } from '../inbox/use-direct-conversation'
import { useInteractionLists } from './interaction-lists'
import type { InteractionItem } from './interaction-records'
import { commentAddress, workAddress } from './interaction-texts'
import { useCommentReply } from './use-comment-reply'

/** What can be done with a row. */
export interface InteractionActions {
  openProfile(item: InteractionItem): void
  openWork(item: InteractionItem): void
  openComment(item: InteractionItem): void
  openDetail(item: InteractionItem): void
  reply(item: InteractionItem): void
  message(item: InteractionItem): void
  markRead(item: InteractionItem): void
}

/** What others did with one's works, and who follows one now. Call it in the page's setup. */
export function useInteractionInbox() {
  // While the page is hidden, a new account loads nothing here; the next show does it.
  let isShown = true
  const direct = useDirectConversation()
  const visit = usePageVisit()
  const reply = useCommentReply(visit)
  const lists = useInteractionLists(() => {
    reply.forget()
    if (isShown) lists.select(lists.tab.value)
  })
  // Ids whose request is under way, so a second tap on the same row sends nothing.
  const marking = new Set<string>()

  /** It was looked at. If the server doesn't hear of it now, it is told again. */
  function see({ notificationId, readAt }: InteractionItem): void {
    // Only null means unread. A `readAt` that couldn't be decoded is undefined and counts as read.
    if (readAt !== null) return
    // Noted on the device first, so the row changes at once and stays read even if the request
    // below fails.
    knownReads.seeNotification(notificationId)
    void markNotificationRead(notificationId)
  }

  async function open(url: string, item: InteractionItem): Promise<void> {
    const isCurrent = visit.capture()
    const outcome = await openPage(url)
    // Only a page that opened counts as seen. Reasons other than `failed` pass without a toast,
    // and so does a failure after the visit has ended.
    if (outcome.ok) see(item)
    else if (outcome.reason === 'failed' && isCurrent()) showToast({ text: '暂时无法打开，请重试' })
  }

  // Unlike `see`, this was asked for by hand, so a failure is told as long as the visit lasts.
  async function markRead({ notificationId }: InteractionItem): Promise<void> {
    if (marking.has(notificationId)) return
    marking.add(notificationId)
    const isCurrent = visit.capture()
    const result = await markNotificationRead(notificationId)
    marking.delete(notificationId)
    if (!result.ok && isCurrent()) showToast({ text: chineseTextOr(result.message, '通知已读状态未确认') })
  }

  async function message(item: InteractionItem): Promise<void> {
    // Without an actor, or when no conversation is found, nothing opens and the row stays unread.
    const conversationId = item.actor && (await direct.find(item.actor.userId))
    if (conversationId) await open(withQuery('/pages/social/chat-thread', { conversationId }), item)
  }

  const actions: InteractionActions = {
    openProfile: (item) =>
      void (item.actor && open(withQuery('/pages/consume/user-profile', { userId: item.actor.userId }), item)),
    openWork: (item) => void (item.content && open(workAddress(item.content), item)),
    openComment: (item) => void (item.comment && open(commentAddress(item), item)),
    // Needs only the notification's id, so it works for rows without actor, work or comment, such
    // as those made from all notifications.
    openDetail: (item) => {
      const { notificationId } = item
      void open(withQuery('/pages/social/message-following-detail', { notificationId }), item)
    },
    reply(item) {
      reply.open(item)
      // Answering opens no page, so the row is marked as read right here.
      see(item)
    },
    message: (item) => void message(item),
    markRead: (item) => void markRead(item),
  }

  // What never came, or is old, is read at each show.
  onShow(() => {
    isShown = true
    lists.select(lists.tab.value)
  })
  onHide(() => {
    isShown = false
    // Clears the target only. The draft is still there when the comment is chosen again.
    reply.close()
    lists.stop()
  })
  lists.select('feed')

  return {
    lists,
    reply,
    actions,
    isOpeningMessage: computed(() => direct.openingUserId.value !== ''),
    signIn: () => navigateToLogin('/pages/social/message-reactions', { gate: true, expired: true }),
  }
}
