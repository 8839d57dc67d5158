import { computed, shallowRef, watch } from 'vue'
import { inboxItemKey, isStory, visibleInboxItems } from '../inbox/inbox-items'
import type { StoryInboxItem, StoryInboxSnapshot } from '../inbox/story-inbox-records'
import type { StoryInboxStore } from '../inbox/story-inbox-store'

/** The list that grows while somebody scrolls, and never becomes shorter under them. */
export function useGrowingList(store: Pick<StoryInboxStore, 'loadMore'>, snapshot: () => StoryInboxSnapshot | null) {
  const standing = shallowRef<'some' | 'loading' | 'failed'>('some')
  const hasMore = computed(() => Boolean(snapshot()?.nextCursor))
  const known = computed(() => {
    const now = snapshot()
    return now ? visibleInboxItems(now) : []
  })
  /** A change to a story begins the list anew. Until it has grown back, its end is shown as it was. */
  const items = computed<StoryInboxItem[]>((before = []) => {
    if (!hasMore.value || known.value.length >= before.length) return known.value
    const keys = new Set(known.value.map(inboxItemKey))
    return [...known.value, ...before.filter((item) => isStory(item) && !keys.has(inboxItemKey(item)))]
  })

  async function loadMore(): Promise<void> {
    if (standing.value === 'loading') return
    standing.value = 'loading'
    const result = await store.loadMore()
    standing.value = result.ok || result.code === 'stale_snapshot' ? 'some' : 'failed'
  }
  watch([items, standing], () => {
    if (items.value.length > known.value.length && standing.value === 'some') void loadMore()
  })

  return { items, more: computed(() => (hasMore.value ? standing.value : 'none')), loadMore }
}
