import { vi } from 'vitest'
import { effectScope, shallowRef, type EffectScope } from 'vue'

type Thread = ReturnType<(typeof import('@/features/social/thread/use-chat-thread'))['useChatThread']>

/** A phone on which somebody writes to somebody else. Each has the app's modules for itself, so several talk side by side. */
export async function openTalkingPhone() {
  vi.resetModules()
  const [{ useChatThread }, { getConsumerSession }, { getAccountState }, badge, { knownReads }, hub] =
    await Promise.all([
      import('@/features/social/thread/use-chat-thread'),
      import('@/api/consumer-auth'),
      import('@/features/account/account-state'),
      import('@/features/social/inbox/inbox-badge'),
      import('@/features/social/inbox/known-reads'),
      import('@/features/social/inbox/inbox-hub'),
    ])
  badge.startInboxBadgeSync()
  const isShown = shallowRef(false)
  let scope: EffectScope | undefined
  let thread: Thread | undefined

  const phone = {
    accessToken: '',
    thread: () => thread,
    isShown: () => isShown.value,
    /** How many of so many messages it knows to be unread. */
    countUnread(conversationId: string, lastSequence: number): number {
      const row = { conversationId, lastSequence, readThroughSequence: 0, unreadCount: lastSequence, folded: false }
      const conversations = [{ ...row, participantIds: ['one', 'other'] as [string, string] }]
      return hub.inboxUnreadTotal(knownReads.apply({ ...hub.EMPTY_HUB, conversations }))
    },
    badge: () => badge.inboxBadgeCount.value,
    refreshBadge: () => badge.refreshInboxBadge(true),
    signIn(userId: string, session: { accessToken: string; refreshToken: string }): void {
      phone.leave()
      getAccountState().logout()
      phone.accessToken = session.accessToken
      getConsumerSession().setSession(session)
      getAccountState().login(userId)
    },
    enter(conversationId: string): void {
      phone.leave()
      isShown.value = true
      badge.setInboxBadgeVisible(true)
      scope = effectScope(true)
      thread = scope.run(() => useChatThread(conversationId, () => isShown.value))
    },
    leave(): void {
      scope?.stop()
      scope = thread = undefined
    },
    show(next: boolean): void {
      isShown.value = next
      badge.setInboxBadgeVisible(next)
    },
    close(): void {
      phone.leave()
      badge.setInboxBadgeVisible(false)
      getAccountState().logout()
      getConsumerSession().clearSession({ notify: false })
    },
  }
  return phone
}

export type TalkingPhone = Awaited<ReturnType<typeof openTalkingPhone>>
