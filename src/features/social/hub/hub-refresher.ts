import { EMPTY_HUB, type InboxHubSnapshot } from '../inbox/inbox-hub'
import type { createInboxSyncController } from '../inbox/inbox-sync'
import { knownReads } from '../inbox/known-reads'
import { emptyFriendsStrip, type FriendsStripState, type FriendsStripStore } from './friends-strip'
import type { MessagesHubCache } from './hub-cache'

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
  hub: ReturnType<typeof createInboxSyncController>
  friends: FriendsStripStore
  cache: MessagesHubCache
  /** Lists that something else has read since the app was started, with what was said last. */
  readKnownLists?(): InboxHubSnapshot | null
  /** Comes before the stored tab is read. */
  beforeRead(): Promise<void>
  onChange(state: HubViewState): void
}

/** One refresh, and what there was when it began. */
interface Run {
  scope: string
  hub: InboxHubSnapshot
  friends: FriendsStripState
  invalidations: number
}

const firstState = (scope: string): HubViewState => ({
  scope,
  ready: false,
  refreshing: false,
  hub: EMPTY_HUB,
  friends: emptyFriendsStrip(scope),
})

/** Draws the stored tab first, then what the server says. Whatever can't be read stays as it is drawn. */
export function createMessagesHubRefresher(options: RefresherOptions) {
  const { readScope, hub, friends, cache, readKnownLists = () => null, beforeRead, onChange } = options
  let state = firstState(readScope())
  let running: { run: Run; promise: Promise<void> } | undefined
  let invalidations = 0
  let isDisposed = false

  function change(next: Partial<HubViewState>): void {
    state = { ...state, ...next }
    onChange(state)
  }

  const isCurrent = (run: Run): boolean => running?.run === run && readScope() === run.scope

  /** True when somebody else is signed in now, or nobody. */
  function syncSession(): boolean {
    if (isDisposed) return false
    hub.syncSession()
    friends.syncSession()
    const scope = readScope()
    if (scope === state.scope) return false
    running = undefined
    change(firstState(scope))
    return true
  }

  /** A list that this refresh hasn't brought is the one that is drawn. */
  function withWhatCame(run: Run): Pick<HubViewState, 'hub' | 'friends'> {
    const [lists, strip] = [hub.snapshot().hub, friends.snapshot()]
    const hasConversations = lists.conversations !== run.hub.conversations
    const { conversations, strangerConversations } = hasConversations ? lists : state.hub
    const { notifications } = lists.notifications === run.hub.notifications ? state.hub : lists
    const { items, loaded } = strip.items === run.friends.items ? state.friends : strip
    return {
      hub: { ...lists, conversations, strangerConversations, notifications, loaded: lists.loaded || state.hub.loaded },
      friends: { ...strip, items, loaded },
    }
  }

  async function drawStored(run: Run): Promise<void> {
    const stored = await cache.read()
    if (!stored || state.ready || !isCurrent(run) || run.invalidations !== invalidations) return
    const { conversations, strangerConversations, notifications } = readKnownLists() ?? stored
    change({
      ready: true,
      hub: { ...EMPTY_HUB, conversations, strangerConversations, notifications, loaded: true },
      friends: { ...emptyFriendsStrip(run.scope), items: stored.friends, loaded: true },
    })
  }

  async function read(run: Run, origin: 'auto' | 'manual', withCache: boolean): Promise<void> {
    if (withCache) await beforeRead()
    if (!isCurrent(run)) return
    const drawing = withCache && !state.ready ? drawStored(run) : undefined
    await Promise.all([hub.refresh(origin), friends.refresh()])
    if (!isCurrent(run)) return
    const { loaded, conversationError, notificationError } = hub.snapshot().hub
    const isWhole = loaded && !conversationError && !notificationError && !friends.snapshot().error
    // Better what was there before than a failure.
    if (!isWhole) await drawing
    if (!isCurrent(run)) return
    running = undefined
    change({ ...withWhatCame(run), ready: true, refreshing: false })
    if (!isWhole || run.invalidations !== invalidations) return
    const { conversations, strangerConversations, notifications } = knownReads.apply(state.hub)
    void cache.write({ friends: state.friends.items, conversations, strangerConversations, notifications })
  }

  /** Whoever asks while a refresh is under way waits for that one. */
  function refresh(origin: 'auto' | 'manual' = 'auto', withCache = false): Promise<void> {
    if (isDisposed) return Promise.resolve()
    syncSession()
    if (!state.scope) return Promise.resolve()
    if (running) return running.promise
    const run = { scope: state.scope, hub: hub.snapshot().hub, friends: friends.snapshot(), invalidations }
    running = { run, promise: Promise.resolve() }
    change({ refreshing: true })
    return (running.promise = read(run, origin, withCache))
  }

  return {
    snapshot: () => state,
    syncSession,
    refresh,
    /** Once something is drawn, each list follows as soon as it comes: a long one holds nothing back. */
    showWhatCame(): void {
      if (running && state.ready && isCurrent(running.run)) change(withWhatCame(running.run))
    },
    /** For each time the tab is shown. */
    async open(): Promise<void> {
      await running?.promise
      await refresh('auto', true)
    },
    /** Something has changed that the refresh under way may not know. */
    async invalidateAndRefresh(): Promise<void> {
      if (isDisposed) return
      invalidations += 1
      await cache.drop()
      await running?.promise
      await refresh()
    },
    dispose(): void {
      isDisposed = true
      running = undefined
    },
  }
}
