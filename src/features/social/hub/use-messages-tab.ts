/*
 * Joins the inbox lists, the friends strip, the stored copy and the session into what the messages
 * tab shows and does. The refresher holds the state and loads it; the view is computed from its
 * snapshot, with known reads and outgoing messages laid over it. Showing the page, a change of
 * session and a read notification set off loading. With the visual seed on, none of these start a
 * load.
 */
import { computed, onScopeDispose } from 'vue'
import { subscribeSessionChanges } from '@/features/account/session-currency'
import { onPersonBlocked } from '@/features/support/blocked-people'
import { usePageClock } from '@/platform/page-clock'
import { expectPage, onShow, usePage } from '@/platform/page-host'
import { EMPTY_HUB, inboxHubPhase } from '../inbox/inbox-hub'
import { inboxLists } from '../inbox/inbox-lists'
import { knownReads } from '../inbox/known-reads'
import { createInboxListSnapshots } from '../inbox/list-snapshots'
import { withOutgoing } from '../inbox/outgoing'
import { notificationAccountKey, notificationReadBus } from '../inbox/read-confirmations'
import { useDirectConversation } from '../inbox/use-direct-conversation'
import { openMessagesRoute } from '../messages-routes'
import { listRelationships } from '../relations/relationship-page'
import { isVisualSeedEnabled } from '../visual-seed'
import { createFriendsStripStore } from './friends-strip'
import { createMessagesHubCache } from './hub-cache'
import type { FriendEntry } from './hub-record'
import { createMessagesHubRefresher } from './hub-refresher'
import { createThreadVisitTracker } from './thread-visits'

async function fetchFriends(): Promise<{ items: FriendEntry[] }> {
  const { items } = await listRelationships({ tab: 'friends', page: 1, pageSize: 10 })
  // A friend without an action of their own gets `message`, so the strip has something to offer
  // for them.
  return { items: items.map((item) => ({ ...item, action: item.action === 'none' ? 'message' : item.action })) }
}

/** What the messages tab shows, and what it does. Everything belongs to one session of one person. */
export function useMessagesTab() {
  const isSample = isVisualSeedEnabled(usePage().options)
  const cache = createMessagesHubCache()
  const lists = createInboxListSnapshots()
  // Two stores hold conversations, the list snapshots and the hub cache. Both are dropped, or the
  // old numbers would come back from the other one.
  const visits = createThreadVisitTracker(() => Promise.all([lists.dropConversations(), cache.drop()]))
  const friends = createFriendsStripStore({ readAccountKey: notificationAccountKey, fetchFriends })
  const refresher = createMessagesHubRefresher({
    readScope: notificationAccountKey,
    hub: inboxLists,
    friends,
    cache,
    beforeRead: visits.beforeHydrate,
  })
  const view = computed(refresher.snapshot)
  const shownHub = computed(() => {
    // Read just to make the computed value depend on it, so that the unread numbers fall as soon
    // as a read is confirmed.
    void knownReads.revision.value
    return withOutgoing(knownReads.apply(view.value.hub))
  })

  function sessionChanged(): void {
    if (refresher.syncSession() && !isSample) void refresher.refresh('auto', true)
  }

  onShow(() => {
    // The session may have changed since the page was last shown, so it is synced before anything
    // is opened.
    refresher.syncSession()
    if (isSample) return
    void refresher.open()
    if (view.value.scope) expectPage('/pages/social/chat-thread')
  })
  const stops = [
    subscribeSessionChanges(sessionChanged),
    notificationReadBus.subscribe(() => void refresher.invalidateAndRefresh()),
    onPersonBlocked(({ userId }) => {
      // Without an id there is nobody to take out of the lists.
      if (!userId) return
      inboxLists.leaveOut(userId)
      friends.leaveOut(userId)
    }),
  ]
  onScopeDispose(() => {
    // The subscriptions end first, so that no event reaches a refresher that has been disposed.
    for (const stop of stops) stop()
    refresher.dispose()
  })

  function navigate(target: string): void {
    // Noted before the page changes, so the next load knows that the stored conversations are old.
    visits.noteNavigateTarget(target)
    openMessagesRoute(target)
  }

  const direct = useDirectConversation()
  async function openDirectMessage(userId: string): Promise<void> {
    if (isSample) return navigate('chat-thread?visualSeed=1')
    // An empty account key ends it here without a request. When no conversation is found, the tab
    // stays where it is.
    const conversationId = notificationAccountKey() && (await direct.find(userId))
    if (conversationId) navigate(`chat-thread?conversationId=${encodeURIComponent(conversationId)}`)
  }

  return {
    isSample,
    view,
    hub: shownHub,
    phase: computed(() => (view.value.ready ? inboxHubPhase(shownHub.value, false) : 'loading')),
    areNotificationsKnown: computed(() => view.value.hub.notifications !== EMPTY_HUB.notifications),
    now: usePageClock(),
    navigate,
    openingFriendId: direct.openingUserId,
    openDirectMessage,
    refresh(): void {
      if (!isSample) void refresher.refresh('manual')
    },
  }
}
