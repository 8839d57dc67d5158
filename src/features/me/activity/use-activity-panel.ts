/*
 * Runs the list behind one activity panel and keeps a copy in a cache that outlives it. Account,
 * metric and content kind make up a key; whenever it changes, the cached list is put up or the old
 * one cleared, and the server is asked if the copy is missing or no longer fresh. Successful loads
 * go back to the cache under the key they were asked for.
 */
import { computed, onScopeDispose, watch } from 'vue'
import { createPageMerge } from '@/features/consume/content/account-cursor-list'
import { isFreshActivity, type MineActivityCache } from './activity-cache'
import { ACTIVITY_LISTS, type ActivityMetric } from './activity-lists'
import { keyOfEntry, mineActivityItemOf, type ActivityEntry } from './panel-rows'
import { createStrictList, pageOf } from './strict-list'

export interface ActivityPanelProps {
  metric: ActivityMetric
  contentKind: 'novel' | 'drama'
  /** Nothing is read for ''. */
  accountKey: string
  /** Outlives the panel: opened again soon, it has the lists as they were. */
  cache: MineActivityCache
  /** Each change has the list read again. */
  revision: number
}

const merge = createPageMerge<ActivityEntry>({
  keyOf: keyOfEntry,
  name: 'activity',
  changedCode: 'activity_item_mutated',
})

export function useActivityPanel(props: ActivityPanelProps) {
  const owner = (): string => props.accountKey.trim()
  // For account 'u1' this gives 'u1|views|drama'. It serves both as the list's query and as the
  // name in the cache.
  const key = (): string => [owner(), props.metric, props.contentKind].join('|')
  const list = createStrictList<ActivityEntry>({
    owner,
    keyOf: keyOfEntry,
    merge,
    fetch: (page) => ACTIVITY_LISTS[props.metric].fetch({ ...page, contentKind: props.contentKind }),
    query: key,
  })

  async function load(act: 'refresh' | 'loadMore' | 'retry'): Promise<void> {
    // The key may change during the wait. Without this comparison, one list could be saved under
    // the name of another.
    const asked = key()
    const hasWorked = await list[act]()
    const { page } = list.state.value
    if (hasWorked && page && key() === asked) props.cache.set(asked, { list: page.list, savedAt: Date.now() })
  }

  function open(): void {
    const known = props.cache.get(key())
    // Old rows are shown even when they are no longer fresh, and the refresh below replaces them.
    // The total is null until that read.
    if (known) list.put(pageOf(known.list))
    else list.clear()
    if (!known || !isFreshActivity(known.savedAt)) void load('refresh')
  }

  watch(key, open, { immediate: true })
  // A change of key is left to `open`, which would otherwise be joined by a second refresh. Only a
  // new revision under the same key loads here.
  watch(
    () => [key(), props.revision] as const,
    ([now], [before]) => {
      if (now === before) void load('refresh')
    },
  )
  onScopeDispose(list.stop)

  const items = computed(() => list.state.value.items.map((entry) => mineActivityItemOf(entry, props.metric)))
  return { state: list.state, items, load }
}
