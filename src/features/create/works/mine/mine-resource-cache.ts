import { createListeners } from '@/lib/listeners'
import type { MineStoryItem } from '../mine-stories'
import { createMineResourceStore, type MineResourceStoreOptions } from './mine-resource-store'
import { WORKS_TABS, type MineResourceKind, type MineResources, type WorksTab } from './mine-resource-kinds'
import type { MineResourceState } from './mine-resource-types'
import { createMoreStories } from './more-stories'
import { createSettledMoment } from './settled-moment'
import { createStatusPoll } from './status-poll'

export type StoryChanges = Partial<Pick<MineStoryItem, 'title' | 'reviewState' | 'coverMediaId' | 'coverUrl'>>

export type MineResourceCache = ReturnType<typeof createMineResourceCache>

/** The profile and the works of one account, as the me tab visits them. It lives until somebody else signs in. */
export function createMineResourceCache(options: MineResourceStoreOptions) {
  const store = createMineResourceStore(options)
  const stories = createMoreStories(store, options.load, tell)
  const listeners = createListeners()
  const settled = createSettledMoment()
  const poll = createStatusPoll({ isWanted: () => isShown && store.isCurrent() && hasPending, look: lookAtPending })

  let isShown = false
  let tab: WorksTab = 'novels'
  let hasPending = false
  let pendingIds: readonly string[] = []
  let prefetching: WorksTab | undefined
  let hasPrefetched = false

  store.subscribe(tell)

  function tell(): void {
    if (store.isCurrent()) listeners.tell()
  }

  /** Shows the phone's copy, and asks the server unless it was asked just now. Never rejects. */
  const ensure = (kind: MineResourceKind, force = false): Promise<void> =>
    store.ensure(kind, { force, after: kind === 'novels' ? stories.running : undefined })

  async function lookAtPending(): Promise<'done' | 'failed' | 'busy'> {
    const own = tab
    if (store.stateOf(own).isFetching) return 'busy'
    const data = store.dataOf(own)
    try {
      const hasChanged =
        data === undefined ||
        (await store.ask(own, 'statuses', (signal) => options.checkStatuses(own, pendingIds, data, signal)))
      if (hasChanged && isShown && own === tab) await ensure(own, true)
      return store.stateOf(own).hasFailed ? 'failed' : 'done'
    } catch {
      return 'failed'
    }
  }

  function stopPrefetch(except?: WorksTab): void {
    settled.callOff()
    if (prefetching && prefetching !== except) store.abandon(prefetching)
    prefetching = undefined
  }

  async function prefetchNext(isAllowed: () => Promise<boolean>): Promise<void> {
    const own = tab
    const isStill = (): boolean => store.isCurrent() && isShown && own === tab
    if (!(await isAllowed()) || !isStill() || hasPrefetched) return
    if (store.stateOf('profile').isFetching || store.stateOf(own).isFetching) return
    hasPrefetched = true
    const next = WORKS_TABS[(WORKS_TABS.indexOf(own) + 1) % WORKS_TABS.length] ?? 'novels'
    prefetching = next
    await store.adoptCopy(next)
    if (prefetching === next && isStill() && !store.dataOf(next)) await ensure(next)
    if (prefetching === next) prefetching = undefined
  }

  /** Something of these has changed. */
  function invalidate(kinds: readonly MineResourceKind[]): void {
    for (const kind of kinds) {
      const isAwaited = store.stateOf(kind).isFetching
      store.expire(kind)
      if (isAwaited || (isShown && (kind === 'profile' || kind === tab))) void ensure(kind, true)
    }
  }

  return {
    ensure,
    loadMore: stories.loadMore,
    /** How far the me tab was scrolled. */
    scrollTop: 0,
    get tab(): WorksTab {
      return tab
    },
    get paging() {
      return stories.paging
    },
    state<Kind extends MineResourceKind>(kind: Kind): MineResourceState<MineResources[Kind]> {
      const { isFetching, hasFailed } = store.stateOf(kind)
      const data = store.dataOf(kind)
      const loaded = data !== undefined
      return { data, loaded, pending: isFetching, error: hasFailed && !loaded }
    },
    /** Called after every change while the account is signed in. */
    subscribe: listeners.add,

    show(next: WorksTab = tab): void {
      isShown = true
      tab = next
      stopPrefetch(next)
      void ensure('profile')
      void ensure(next)
      poll.start()
    },
    select(next: WorksTab): void {
      if (next === tab) return
      const previous = tab
      tab = next
      hasPending = false
      poll.restart()
      stopPrefetch(next)
      store.abandon(previous)
      void ensure(next)
      tell()
    },
    hide(): void {
      isShown = false
      poll.stop()
      stopPrefetch()
      store.stopAsking(tab, 'statuses')
    },
    /** The works on the screen that may move on by themselves; a flag when only that is known. */
    visiblePending(pending: readonly string[] | boolean): void {
      const ids = typeof pending === 'boolean' ? [] : pending
      const isPending = typeof pending === 'boolean' ? pending : pending.length > 0
      if (isPending === hasPending && ids.join('\n') === pendingIds.join('\n')) return
      hasPending = isPending
      pendingIds = ids
      poll.restart()
    },
    /** The first screen stands still. Where the network allows it, the next tab is loaded ahead, once. */
    stable(isAllowed: () => Promise<boolean>): void {
      if (isShown && !hasPrefetched && store.dataOf(tab)) settled.wait(() => void prefetchNext(isAllowed))
    },

    invalidate,
    /** What an accepted request has made of a story is there before the list has been read again. */
    changeStory(assetId: string, changes: StoryChanges): void {
      const stories = store.dataOf('novels')
      const change = (story: MineStoryItem) => (story.assetId === assetId ? { ...story, ...changes } : story)
      if (stories) store.replace('novels', { ...stories, items: stories.items.map(change) })
      invalidate(['novels'])
    },
    dispose(): void {
      isShown = false
      stopPrefetch()
      poll.stop()
      listeners.clear()
      store.dispose()
    },
  }
}
