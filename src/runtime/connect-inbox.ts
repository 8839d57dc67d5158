import { tabBarConnections } from '@/components/shell/tab-bar-connections'
import { minorModeEnabled } from '@/features/minor-mode/minor-mode-state'
import { afterFirstPicture } from '@/platform/first-picture'
import { getConsumerSession } from '@/api/consumer-auth'
import { neighbours } from './neighbours'

type Badge = typeof import('./late-inbox')

/** Counts unread messages as soon as the first page stands and somebody is signed in; nothing of it is loaded before. */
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
    // At the start nobody is signed in yet.
    afterFirstPicture(() => {
      if (getConsumerSession().getAccessToken()) loading ??= load()
    })
  }

  // A start may learn late who is signed in, and unsent messages wait for that.
  getConsumerSession().subscribe(() => void (badge || refresh(false)))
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
}
