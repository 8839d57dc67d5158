import { vi } from 'vitest'
import { effectScope, shallowRef, watch, type EffectScope } from 'vue'
import { keepIn } from './own-storage'

type Thread = ReturnType<(typeof import('@/features/social/thread/use-chat-thread'))['useChatThread']>

/** Starts the app with modules for itself, so that several phones talk side by side. */
async function startApp(kept: Map<string, string>) {
  vi.resetModules()
  const loseStorage = await keepIn(kept)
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
  const [session, account] = [getConsumerSession(), getAccountState()]

  return {
    useChatThread,
    session,
    account,
    badge,
    knownReads,
    hub,
    /** By choice. What was typed waits for them. */
    signOut(): void {
      account.logout()
      session.clearSession({ notify: false })
    },
    /** The phone closes it. What it would still do reaches nobody. */
    kill(): void {
      loseStorage()
      account.logout()
      session.clearSession({ notify: false })
    },
  }
}

/** A phone on which somebody writes to somebody else. */
export async function openTalkingPhone() {
  const kept = new Map<string, string>()
  let app = await startApp(kept)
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
      return app.hub.inboxUnreadTotal(app.knownReads.apply({ ...app.hub.EMPTY_HUB, conversations }))
    },
    badge: () => app.badge.inboxBadgeCount.value,
    refreshBadge: () => app.badge.refreshInboxBadge(true),
    /** Somebody else has signed out before. */
    signIn(userId: string, session: { accessToken: string; refreshToken: string }): void {
      phone.leave()
      if (phone.userId !== userId) app.signOut()
      phone.accessToken = session.accessToken
      phone.userId = userId
      app.session.setSession(session)
      app.account.login(userId)
    },
    /** The session ends by itself. */
    expire(): void {
      phone.leave()
      app.session.clearSession({ notify: false })
      app.account.expire()
    },
    /** The phone closes the app, and somebody opens it again. */
    async restart(session: { accessToken: string; refreshToken: string }): Promise<void> {
      phone.leave()
      app.kill()
      app = await startApp(kept)
      app.badge.setInboxBadgeVisible(isShown.value)
      phone.signIn(phone.userId, session)
    },
    /** `hasSeen` hears of each newest message that stands before somebody's eyes. */
    enter(conversationId: string, hasSeen: (sequence: number) => void): void {
      phone.leave()
      isShown.value = isAtNewest.value = true
      app.badge.setInboxBadgeVisible(true)
      scope = effectScope(true)
      scope.run(() => {
        const own = (thread = app.useChatThread(conversationId, () => isShown.value))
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
      app.badge.setInboxBadgeVisible(next)
    },
    scroll: (isDown: boolean): void => void (isAtNewest.value = isDown),
    close(): void {
      phone.leave()
      app.badge.setInboxBadgeVisible(false)
      app.signOut()
      phone.userId = ''
      kept.clear()
    },
  }
  return phone
}

export type TalkingPhone = Awaited<ReturnType<typeof openTalkingPhone>>
