import { forgetStoredHubWithReads } from '@/features/social/hub/hub-cache'
import { recountInbox, startInboxBadgeSync } from '@/features/social/inbox/inbox-badge'
import { onPersonBlocked } from '@/features/support/blocked-people'
import { connectDirectMessages } from './connect-direct-messages'

// In one script of its own, which comes after the first page.
export { inboxBadgeCount, refreshInboxBadge, setInboxBadgeVisible } from '@/features/social/inbox/inbox-badge'

export function startInbox(): void {
  startInboxBadgeSync()
  forgetStoredHubWithReads()
  connectDirectMessages()
  onPersonBlocked(() => void recountInbox())
}
