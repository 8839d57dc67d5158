import { computed } from 'vue'
import { getConsumerSession } from '@/api/consumer-auth'
import { getAccountState } from '@/features/account/account-state'
import { monotonicNowMs } from '@/platform/clock'
import { markConversationRead, markNotificationRead } from './inbox-api'
import { EMPTY_HUB, inboxUnreadTotal, type InboxHubSnapshot } from './inbox-hub'
import { inboxLists } from './inbox-lists'
import { knownReads } from './known-reads'
import { forgetNotifications } from './notification-feed'
import { resumeOutboxes } from './outbox'
import { conversationReadBus, notificationAccountKey, notificationReadBus } from './read-confirmations'

const PAUSE_MS = 5000
const LONGEST_PAUSE_MS = 110_000

/** The lists as they were counted last, for a page that has none yet. */
export function readCountedLists(): InboxHubSnapshot | null {
  const { accountKey, hub } = inboxLists.snapshot()
  const isWhole = hub.notifications !== EMPTY_HUB.notifications && hub.conversations !== EMPTY_HUB.conversations
  return isWhole && accountKey === notificationAccountKey() ? hub : null
}

/** The number on the messages tab. */
export const inboxBadgeCount = computed(() => {
  void knownReads.revision.value
  return inboxUnreadTotal(knownReads.apply(inboxLists.snapshot().hub))
})

let isVisible = false
let countedKey = ''
let lastMs = -Infinity
let failures = 0
let hasStarted = false

/** True when somebody else is signed in than at the last look, or nobody. */
function noticeAccount(): boolean {
  inboxLists.syncSession()
  const key = notificationAccountKey()
  if (key === countedKey) return false
  countedKey = key
  lastMs = -Infinity
  if (key) resumeOutboxes()
  return true
}

export function setInboxBadgeVisible(visible: boolean): void {
  isVisible = visible
}

/** At most every 5 s, and less often while that fails, unless it is forced. */
export async function refreshInboxBadge(isForced = false): Promise<void> {
  noticeAccount()
  if (!isVisible || !notificationAccountKey()) return
  const now = monotonicNowMs()
  if (!isForced && now - lastMs < Math.min(LONGEST_PAUSE_MS, PAUSE_MS * 4 ** failures)) return
  lastMs = now
  // Somebody may have left what they read before the server had heard of it.
  for (const mark of knownReads.unconfirmed()) void markConversationRead(mark)
  for (const notificationId of knownReads.unconfirmedNotifications()) void markNotificationRead(notificationId)
  await inboxLists.refresh()
  failures = inboxLists.snapshot().hub.conversationError ? failures + 1 : 0
}

/** After a confirmed read the server's own number is asked for. */
async function readAgain(accountKey: string): Promise<void> {
  if (accountKey !== notificationAccountKey()) return
  lastMs = -Infinity
  if (!isVisible) return
  if (inboxLists.snapshot().refreshing) await inboxLists.refresh()
  if (isVisible && accountKey === notificationAccountKey()) await refreshInboxBadge(true)
}

/** What was counted may hold something that is gone, such as news of somebody who was blocked. */
export function recountInbox(): Promise<void> {
  forgetNotifications()
  return readAgain(notificationAccountKey())
}

export function startInboxBadgeSync(): void {
  if (hasStarted) return
  hasStarted = true
  const onSessionChange = (): void => {
    if (noticeAccount()) void refreshInboxBadge()
  }
  getConsumerSession().subscribe(onSessionChange)
  getAccountState().subscribe(onSessionChange)
  for (const bus of [notificationReadBus, conversationReadBus]) bus.subscribe((key) => void readAgain(key))
}
