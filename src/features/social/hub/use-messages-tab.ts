import { computed, onScopeDispose, shallowRef } from 'vue'
import { subscribeSessionChanges } from '@/features/account/session-currency'
import { expectPage, onShow, usePage } from '@/platform/page-host'
import { fetchConversations } from '../inbox/inbox-api'
import { readCountedLists, refreshInboxBadge } from '../inbox/inbox-badge'
import { inboxHubPhase } from '../inbox/inbox-hub'
import { createInboxSyncController } from '../inbox/inbox-sync'
import { knownReads } from '../inbox/known-reads'
import { fetchAllNotifications } from '../inbox/notification-feed'
import { usePageClock } from '../inbox/page-clock'
import { notificationAccountKey, notificationReadBus } from '../inbox/read-confirmations'
import { useDirectConversation } from '../inbox/use-direct-conversation'
import { openMessagesRoute } from '../messages-routes'
import { listRelationships } from '../relations/relationship-page'
import { isVisualSeedEnabled } from '../visual-seed'
import { createFriendsStripStore } from './friends-strip'
import { createMessagesHubCache } from './hub-cache'
import type { FriendEntry } from './hub-record'
import { createMessagesHubRefresher, type HubViewState } from './hub-refresher'
import { createInboxListSnapshots } from './list-snapshots'
import { createThreadVisitTracker } from './thread-visits'

async function fetchFriends(): Promise<{ items: FriendEntry[] }> {
  const { items } = await listRelationships({ tab: 'friends', page: 1, pageSize: 10 })
  return { items: items.map((item) => ({ ...item, action: item.action === 'none' ? 'message' : item.action })) }
}

/** What the messages tab shows, and what it does. Everything belongs to one session of one person. */
export function useMessagesTab() {
  const isSample = isVisualSeedEnabled(usePage().options)
  const cache = createMessagesHubCache()
  const lists = createInboxListSnapshots()
  const visits = createThreadVisitTracker(() => Promise.all([lists.dropConversations(), cache.drop()]))
  const hub = createInboxSyncController({
    readAccountKey: notificationAccountKey,
    readVisualSeed: () => isSample,
    fetchConversations: () => fetchConversations(),
    fetchNotifications: () => fetchAllNotifications(),
    snapshot: lists,
    onChange: () => refresher.showWhatCame(),
  })
  const friends = createFriendsStripStore({
    readAccountKey: notificationAccountKey,
    fetchFriends,
    onChange: () => refresher.showWhatCame(),
  })
  const refresher = createMessagesHubRefresher({
    readScope: notificationAccountKey,
    hub,
    friends,
    cache,
    beforeRead: visits.beforeHydrate,
    readKnownLists: readCountedLists,
    onChange: (state) => void (view.value = state),
  })
  const view = shallowRef<HubViewState>(refresher.snapshot())
  const shownHub = computed(() => {
    void knownReads.revision.value
    return knownReads.apply(view.value.hub)
  })

  function sessionChanged(): void {
    if (refresher.syncSession() && !isSample) void refresher.refresh('auto', true)
  }

  onShow(() => {
    refresher.syncSession()
    if (isSample) return
    void refresher.open()
    if (view.value.scope) expectPage('/pages/social/chat-thread')
  })
  const stops = [
    subscribeSessionChanges(sessionChanged),
    notificationReadBus.subscribe(() => void refresher.invalidateAndRefresh()),
  ]
  onScopeDispose(() => {
    for (const stop of stops) stop()
    refresher.dispose()
  })

  function navigate(target: string): void {
    visits.noteNavigateTarget(target)
    openMessagesRoute(target)
  }

  const direct = useDirectConversation()
  async function openDirectMessage(userId: string): Promise<void> {
    if (isSample) return navigate('chat-thread?visualSeed=1')
    const conversationId = notificationAccountKey() && (await direct.find(userId))
    if (conversationId) navigate(`chat-thread?conversationId=${encodeURIComponent(conversationId)}`)
  }

  return {
    isSample,
    view,
    hub: shownHub,
    phase: computed(() => (view.value.ready ? inboxHubPhase(shownHub.value, false) : 'loading')),
    now: usePageClock(),
    navigate,
    openingFriendId: direct.openingUserId,
    openDirectMessage,
    refresh(): void {
      if (isSample) return
      void refresher.refresh('manual')
      // Else the tab bar would count less than the rows above it.
      void refreshInboxBadge(true)
    },
  }
}
