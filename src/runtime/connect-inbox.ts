import { tabBarConnections } from '@/components/shell/tab-bar-connections'
import { shareConnections } from '@/features/share/share-connections'
import { createConversationClientMessageId } from '@/features/social/inbox/client-message-id'
import { safetyConnections } from '@/features/support/safety-connections'
import { minorModeEnabled } from '@/features/minor-mode/minor-mode-state'
import { afterFirstPicture } from '@/platform/first-picture'
import { getConsumerSession } from '@/api/consumer-auth'
import { neighbours } from './neighbours'

type Badge = typeof import('./late-inbox')

/** What others do with messages. Counts unread ones as soon as the first page stands and somebody is signed in; nothing of it is loaded before. */
export function connectInbox(): void {
  let badge: Badge | undefined
  let loading: Promise<void> | undefined
  let isVisible = false
  let isForced = false

  async function load(): Promise<void> {
    try {
      badge = await import('./late-inbox')
      tabBarConnections.badgeCount = badge.inboxBadgeCount
      badge.startInbox()
      badge.setInboxBadgeVisible(isVisible)
      void badge.refreshInboxBadge(isForced)
    } catch {
      // Offline; the next refresh tries again.
      loading = undefined
    }
  }

  function refresh(forced: boolean): void {
    if (badge) return void badge.refreshInboxBadge(forced)
    isForced ||= forced
    if (getConsumerSession().getAccessToken()) afterFirstPicture(() => void (loading ??= load()))
  }

  neighbours.inboxBadge = {
    startSync: () => undefined,
    setVisible(next) {
      isVisible = next
      badge?.setInboxBadgeVisible(next)
    },
    refresh,
  }
  tabBarConnections.onAppear = () => {
    if (!minorModeEnabled.value) refresh(false)
  }

  const loadMessages = () => import('./direct-messages')
  shareConnections.directMessages = {
    createMessageId: (conversationId) => createConversationClientMessageId({ conversationId }),
    openConversation: async (userId) => (await loadMessages()).openConversation(userId),
    send: async (message) => (await loadMessages()).sendDirectMessage(message),
  }
  safetyConnections.fetchParticipants = async (id) => (await loadMessages()).fetchParticipants(id)
}
