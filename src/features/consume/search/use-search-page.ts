/*
 * Connects the search store to a page: it supplies the fetchers, mirrors the store's snapshot into
 * a ref for rendering, and turns page events into store calls. A tag or text in the page's address
 * starts a search on load. When the visitor changes, the results are either refreshed in place or,
 * after somebody has left, searched for anew.
 */
import { computed, shallowRef } from 'vue'
import { useVisitor } from '@/features/account/use-visitor'
import { goBackOrSwitchTab, onLoad, onUnload, openPage } from '@/platform/page-host'
import { searchProfiles } from '../content/profile-search'
import { fetchPublicProfile, isProfileFetchInFlight, readCachedProfilePage } from '../content/public-profile'
import { fetchFeed, isFeedPageFilteredEmpty } from '../home/feed/fetch-feed'
import {
  createSearchStore,
  isProfile,
  type SearchFetchers,
  type SearchResultItem,
  type SearchSnapshot,
  type SearchTabKey,
} from './search-store'

const HOME = '/pages/consume/home'
const PROFILES_AHEAD = 3

const fetchers: SearchFetchers = {
  async fetchContent(request) {
    const result = await fetchFeed(request)
    if (!result.ok) return result
    const { data } = result
    // Something was found, and nothing of it could be read.
    if (isFeedPageFilteredEmpty(data)) return { ok: false, message: 'search results could not be read' }
    return { ok: true, items: data.items, nextCursor: data.envelope.nextCursor }
  },
  async fetchProfiles(request) {
    const result = await searchProfiles(request)
    return result.ok ? { ok: true, items: result.data.items, nextCursor: result.data.nextCursor } : result
  },
}

export function useSearchPage() {
  const store = createSearchStore(fetchers)
  // A shallow ref is enough, as the store replaces its snapshot instead of changing it.
  const snapshot = shallowRef(store.getSnapshot())
  const activeStore = computed(() => snapshot.value.tabs[snapshot.value.activeTab])
  /** What somebody who has left had searched for. */
  let isSearchOwed = false

  const stopListening = store.subscribe(takeSnapshot)

  function takeSnapshot(next: SearchSnapshot): void {
    snapshot.value = next
    if (next.activeTab === 'user' && next.tabs.user.phase === 'ready') prefetchProfiles(next.tabs.user.items)
  }

  /** The first people of a list are the ones that get opened. */
  function prefetchProfiles(items: readonly SearchResultItem[]): void {
    const ids = items.filter(isProfile).map(({ userId }) => userId)
    for (const userId of ids.slice(0, PROFILES_AHEAD)) {
      // Snapshots keep coming while the tab is ready, so people already cached or being fetched
      // are skipped.
      if (!readCachedProfilePage(userId) && !isProfileFetchInFlight(userId)) void fetchPublicProfile(userId)
    }
  }

  useVisitor({
    read() {
      // After forget the tabs are empty and need a plain load. Without it the rows are still
      // there, and loadAgain keeps them visible while it asks.
      void (isSearchOwed ? store.loadActive() : store.loadAgain())
      isSearchOwed = false
    },
    forget() {
      // Noted before the reset, which makes the phase idle. The ||= keeps the note if forget runs
      // twice before read.
      isSearchOwed ||= activeStore.value.phase !== 'idle'
      store.resetViewer()
    },
  })

  onLoad(({ tag, q }) => {
    // A tag takes precedence over q, and blanks count as neither.
    if (tag?.trim()) store.setTag(tag)
    else if (q?.trim()) store.setQuery(q.trim())
    else return
    void store.loadActive()
  })
  onUnload(() => {
    // Listening ends first, so the reset doesn't reach the page any more. The reset itself makes
    // the store drop answers that are still on their way.
    stopListening()
    store.resetViewer()
  })

  return {
    snapshot,
    activeStore,
    onInput: store.setQuery,
    onSearch: () => void store.loadActive(),
    onTab: (key: SearchTabKey) => store.setActiveTab(key),
    onLoadMore: () => void store.loadMore(),
    onRetry: () => void store.retry(),
    open: (item: SearchResultItem) => void openPage(store.destinationFor(item)),
    back: () => void goBackOrSwitchTab(HOME),
  }
}
