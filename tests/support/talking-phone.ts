import { vi } from 'vitest'
import { effectScope, shallowRef, watch, type EffectScope } from 'vue'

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
  /** Nobody reads older messages. */
  const isAtNewest = shallowRef(true)
  let scope: EffectScope | undefined
  let thread: Thread | undefined

  const phone = {
    accessToken: '',
    userId: '',
    thread: () => thread,
    isShown: () => isShown.value,
    /** Everything that was said, as it stands on the screen. */
    read: (): string[] =>
      [...(thread?.messages.value ?? []), ...(thread?.outgoing.value ?? [])].map(({ text }) => text ?? ''),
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
      phone.userId = userId
      getConsumerSession().setSession(session)
      getAccountState().login(userId)
    },
    /** `hasSeen` hears of each newest message that stands before somebody's eyes. */
    enter(conversationId: string, hasSeen: (sequence: number) => void): void {
      phone.leave()
      isShown.value = isAtNewest.value = true
      badge.setInboxBadgeVisible(true)
      scope = effectScope(true)
      scope.run(() => {
        const own = (thread = useChatThread(conversationId, () => isShown.value))
        const newest = () => own.messages.value.at(-1)?.sequence ?? 0
        const look = (): void => {
          const inSight = isAtNewest.value ? newest() : 0
          if (isShown.value) hasSeen(inSight)
          own.see(inSight)
        }
        watch([newest, isAtNewest, isShown], look, { immediate: true, flush: 'sync' })
      })
    },
    leave(): void {
      scope?.stop()
      scope = thread = undefined
    },
    show(next: boolean): void {
      isShown.value = next
      badge.setInboxBadgeVisible(next)
    },
    scroll: (isDown: boolean): void => void (isAtNewest.value = isDown),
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
