import { computed, shallowRef } from 'vue'
import { EMPTY_HUB, type InboxHubSnapshot } from '../inbox/inbox-hub'
import type { createInboxSyncController } from '../inbox/inbox-sync'
import { knownReads } from '../inbox/known-reads'
import { newestNotifications } from '../inbox/notification-feed'
import type { FriendsStripState, FriendsStripStore } from './friends-strip'
import type { MessagesHubCache } from './hub-cache'

/** So long the first rows wait for friends and news. */
const WHOLE_LIMIT_MS = 1500

/** What the messages tab draws. */
export interface HubViewState {
  /** Whose it is. */
  scope: string
  /** There is something to draw, if only a failure. */
  ready: boolean
  refreshing: boolean
  hub: InboxHubSnapshot
  friends: FriendsStripState
}

interface RefresherOptions {
  readScope(): string
  /** The lists belong to the whole app: others refresh them, too. */
  hub: ReturnType<typeof createInboxSyncController>
  friends: FriendsStripStore
  cache: MessagesHubCache
  /** Comes before the stored tab is read. */
  beforeRead(): Promise<void>
}

/** One refresh of the tab. */
interface Run {
  scope: string
  invalidations: number
}

/** Draws the stored tab first, then what the server says. What can't be read stays as it is drawn. */
export function createMessagesHubRefresher({ readScope, hub, friends, cache, beforeRead }: RefresherOptions) {
  const scope = shallowRef(readScope())
  /** The stored tab is drawn, or a refresh is over, however it went. */
  const isReady = shallowRef(false)
  const hasWaited = shallowRef(false)
  const running = shallowRef<{ run: Run; promise: Promise<void> }>()
  let invalidations = 0
  let isDisposed = false

  /** Also that there is nothing. */
  function areRowsKnown(): boolean {
    const { conversations, strangerConversations, notifications } = hub.snapshot().hub
    if (conversations.length + strangerConversations.length + notifications.length > 0) return true
    return conversations !== EMPTY_HUB.conversations && notifications !== EMPTY_HUB.notifications
  }

  const state = computed((): HubViewState => ({
    scope: scope.value,
    ready: isReady.value || (hasWaited.value && areRowsKnown()),
    refreshing: running.value !== undefined,
    hub: hub.snapshot().hub,
    friends: friends.snapshot(),
  }))

  const isCurrent = (run: Run): boolean => running.value?.run === run && readScope() === run.scope

  /** True when somebody else is signed in now, or nobody. */
  function syncSession(): boolean {
    if (isDisposed) return false
    hub.syncSession()
    friends.syncSession()
    if (readScope() === scope.value) return false
    scope.value = readScope()
    running.value = undefined
    isReady.value = false
    hasWaited.value = false
    return true
  }

  async function drawStored(run: Run): Promise<void> {
    const stored = await cache.read()
    if (!stored || isReady.value || !isCurrent(run) || run.invalidations !== invalidations) return
    hub.begin(stored)
    friends.begin(stored.friends)
    isReady.value = true
  }

  async function read(run: Run, origin: 'auto' | 'manual', withCache: boolean): Promise<void> {
    if (withCache) await beforeRead()
    if (!isCurrent(run)) return
    const drawing = withCache && !isReady.value ? drawStored(run) : undefined
    const timer = setTimeout(() => (hasWaited.value ||= isCurrent(run)), WHOLE_LIMIT_MS)
    await Promise.all([hub.refresh(origin), friends.refresh()])
    clearTimeout(timer)
    if (!isCurrent(run)) return
    const { loaded, conversationError, notificationError } = hub.snapshot().hub
    const isWhole = loaded && !conversationError && !notificationError && !friends.snapshot().error
    // Better what was there before than a failure.
    if (!isWhole) await drawing
    if (!isCurrent(run)) return
    running.value = undefined
    isReady.value = true
    if (!isWhole || run.invalidations !== invalidations) return
    const { conversations, strangerConversations, notifications } = knownReads.apply(hub.snapshot().hub)
    void cache.write({
      friends: friends.snapshot().items,
      conversations,
      strangerConversations,
      notifications: newestNotifications(notifications),
    })
  }

  /** A call while a refresh is under way waits for that one, whose lists may have to be read anew. */
  function refresh(origin: 'auto' | 'manual' = 'auto', withCache = false): Promise<void> {
    if (isDisposed) return Promise.resolve()
    syncSession()
    if (!scope.value) return Promise.resolve()
    if (running.value) {
      void hub.refresh(origin)
      return running.value.promise
    }
    const run = { scope: scope.value, invalidations }
    const own = { run, promise: Promise.resolve() }
    running.value = own
    return (own.promise = read(run, origin, withCache))
  }

  return {
    snapshot: (): HubViewState => state.value,
    syncSession,
    refresh,
    /** For each time the tab is shown. */
    async open(): Promise<void> {
      if (running.value) await refresh()
      await refresh('auto', true)
    },
    /** Something has changed that the refresh under way may not know. */
    async invalidateAndRefresh(): Promise<void> {
      if (isDisposed) return
      invalidations += 1
      await cache.drop()
      await running.value?.promise
      await refresh()
    },
    dispose(): void {
      isDisposed = true
      running.value = undefined
    },
  }
}
