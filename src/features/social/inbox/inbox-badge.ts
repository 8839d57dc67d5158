import { computed, shallowRef } from 'vue'
import { getConsumerSession } from '@/api/consumer-auth'
import { getAccountState } from '@/features/account/account-state'
import { fetchConversations, markConversationRead, markNotificationRead } from './inbox-api'
import { EMPTY_HUB, inboxUnreadTotal, type InboxHubSnapshot } from './inbox-hub'
import { createInboxSyncController, type InboxSyncState } from './inbox-sync'
import { knownReads } from './known-reads'
import { fetchAllNotifications } from './notification-feed'
import { conversationReadBus, notificationAccountKey, notificationReadBus } from './read-confirmations'

const PAUSE_MS = 5000

const hub = shallowRef(EMPTY_HUB)
let lastWhole: InboxSyncState | undefined
const controller = createInboxSyncController({
  readAccountKey: notificationAccountKey,
  fetchConversations: () => fetchConversations(),
  fetchNotifications: () => fetchAllNotifications(),
  onChange(state) {
    hub.value = state.hub
    const { loaded, conversationError, notificationError } = state.hub
    if (loaded && !state.refreshing && !conversationError && !notificationError) lastWhole = state
  },
})

/** The lists that were counted last, for a page that has none yet. */
export const readCountedLists = (): InboxHubSnapshot | null =>
  lastWhole && lastWhole.accountKey === notificationAccountKey() ? lastWhole.hub : null

/** The number on the messages tab. */
export const inboxBadgeCount = computed(() => {
  void knownReads.revision.value
  return inboxUnreadTotal(knownReads.apply(hub.value))
})

let isVisible = false
let lastMs = -Infinity
let hasStarted = false

export function setInboxBadgeVisible(visible: boolean): void {
  isVisible = visible
}

/** At most every 5 s, unless it is forced. */
export async function refreshInboxBadge(isForced = false): Promise<void> {
  if (controller.syncSession()) lastMs = -Infinity
  if (!isVisible || !notificationAccountKey()) return
  const now = Date.now()
  if (!isForced && now - lastMs < PAUSE_MS) return
  lastMs = now
  // Somebody may have left what they read before the server had heard of it.
  for (const mark of knownReads.unconfirmed()) void markConversationRead(mark)
  for (const notificationId of knownReads.unconfirmedNotifications()) void markNotificationRead(notificationId)
  await controller.refresh()
}

/** After a confirmed read the server's own number is asked for. */
async function readAgain(accountKey: string): Promise<void> {
  if (accountKey !== notificationAccountKey()) return
  lastMs = -Infinity
  if (!isVisible) return
  if (controller.snapshot().refreshing) await controller.refresh()
  if (isVisible && accountKey === notificationAccountKey()) await refreshInboxBadge(true)
}

/** What was counted may hold something that is gone, such as news of somebody who was blocked. */
export const recountInbox = (): Promise<void> => readAgain(notificationAccountKey())

export function startInboxBadgeSync(): void {
  if (hasStarted) return
  hasStarted = true
  const onSessionChange = (): void => {
    if (!controller.syncSession()) return
    lastMs = -Infinity
    void refreshInboxBadge()
  }
  getConsumerSession().subscribe(onSessionChange)
  getAccountState().subscribe(onSessionChange)
  for (const bus of [notificationReadBus, conversationReadBus]) bus.subscribe((key) => void readAgain(key))
}
