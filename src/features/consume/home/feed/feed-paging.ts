/*
 * Reads further pages of the recommendations and adds them to the list on screen. `reset` takes
 * over cursor and time of a first page, `loadMore` decides whether to read, and `readOn` fetches
 * page after page until enough works lie ahead or something stops it. The tail carries the state
 * between calls: `loading` keeps a second read out, while `error` and `refresh` hold until a
 * forced call or a reset.
 */
import type { FeedEnvelope } from '../../content/feed-envelope'
import type { FeedContentItem, FeedItem } from '../../content/feed-item'
import { reconcileDuplicateReleaseItems } from '../../content/reconcile-release-items'
import { captureFeedScope } from './feed-scope'
import { isFeedPageFilteredEmpty, type FeedFetchResult } from './fetch-feed'
import { currentAdPlacer, type HomeFeedCore } from './home-feed-core'
import { fetchHomeFeedPage, isScopeChanged } from './home-feed-page'
import { getHomeFeedStore } from './home-feed-store'

/** When no more than this many works follow, the next page is asked for. */
const LEAST_AHEAD = 3
/** Recommendations that only repeat themselves could be read without end. */
const MOST_PAGES_WITHOUT_WORKS = 10

/** Goes on in the recommendations. All pages of one list carry the same time; a page with another belongs to another. */
export function createFeedPaging(core: HomeFeedCore) {
  const { view, memory, playback, reader } = core
  const { recommendationCursor: cursor, recommendationTail: tail } = view
  // Names the cursor of the page that brought each work. Its size also tells `readOn` whether a
  // page added a new work.
  const cursorOfItem = new Map<string, string>()
  const usedCursors = new Set<string>()
  let listTime: string | null = null

  function reset(page?: FeedEnvelope): void {
    cursorOfItem.clear()
    usedCursors.clear()
    listTime = page?.envelope.asOf ?? null
    // Without a page, or after one that was filtered empty, there is no cursor and `loadMore` does
    // nothing.
    cursor.value = page && !isFeedPageFilteredEmpty(page) ? page.envelope.nextCursor : null
    tail.value = 'idle'
  }

  const worksAhead = (): number =>
    view.items.value.slice(view.activeIndex.value + 1).filter(({ itemType }) => itemType === 'content').length

  async function loadMore(isForced = false): Promise<void> {
    const isRecommend = view.feedTab.value === 'recommend' && memory.presentedTab === 'recommend'
    const isEmpty = view.items.value.length === 0
    if (!cursor.value || !memory.isAlive || !memory.isVisible || !isRecommend) return
    if ((!isEmpty && view.mode.value !== 'ready') || tail.value === 'loading') return
    if (isForced && tail.value === 'refresh') {
      // After `refresh` the cursor is of no more use, so a new first page is loaded; a list on
      // screen is kept until that page is there.
      return core.load(isEmpty ? { skipCache: true } : { recoverRecommendations: true })
    }
    // With ten works and the fifth index active, four lie ahead and nothing is read; at index 6
    // there are three, and the next page is fetched. A forced call skips this and also tries again
    // after `error`.
    if (!isForced && (tail.value !== 'idle' || worksAhead() > LEAST_AHEAD)) return
    await readOn()
  }

  async function readOn(): Promise<void> {
    const { sequence } = memory
    const scope = captureFeedScope()
    tail.value = 'loading'
    if (view.items.value.length === 0) view.mode.value = 'loading'
    let idlePages = 0
    while (cursor.value) {
      const own = cursor.value
      // Opened before the fetch, because the reader ranks readings by when they began and not by
      // when they arrived.
      const accept = reader.beginRead()
      const result = await fetchHomeFeedPage('recommend', { cursor: own })
      // Another load has changed the list or the cursor, and reads on itself.
      if (memory.sequence !== sequence || cursor.value !== own) return
      // The account or scope is another one now, so the page is thrown away and the tail goes back
      // to `idle` below.
      if (!scope.isCurrent() || isScopeChanged(result)) break
      const problem = problemOf(result, own)
      if (problem || !result.ok) return stopWith(problem ?? 'error')
      accept(result.data.items)
      const { size: workCount } = cursorOfItem
      append(result.data, own)
      // Only works count. A page of repeats or ads raises the number, and one new work sets it
      // back to 0.
      idlePages = cursorOfItem.size > workCount ? 0 : idlePages + 1
      usedCursors.add(own)
      cursor.value = result.data.envelope.nextCursor
      if (!memory.isVisible || worksAhead() > LEAST_AHEAD) break
      if (cursor.value && idlePages === MOST_PAGES_WITHOUT_WORKS) return stopWith('refresh')
    }
    tail.value = 'idle'
    if (view.items.value.length === 0 && !cursor.value) view.mode.value = 'empty'
  }

  function problemOf(result: FeedFetchResult, own: string): 'refresh' | 'error' | undefined {
    if (!result.ok) return result.kind === 'invalid_cursor' ? 'refresh' : 'error'
    const { asOf, nextCursor } = result.data.envelope
    // If `2` leads to `3` and `3` leads back to `2`, the second answer is caught here, because `2`
    // is already among the used cursors.
    const isLoop = nextCursor !== null && (nextCursor === own || usedCursors.has(nextCursor))
    if (asOf !== listTime || isLoop) return 'refresh'
    // A page filtered empty is an `error` and not a `refresh`: the cursor hasn't moved, so a
    // forced call asks for the same page again.
    return isFeedPageFilteredEmpty(result.data) ? 'error' : undefined
  }

  function stopWith(problem: 'refresh' | 'error'): void {
    tail.value = problem
    if (view.items.value.length === 0) view.mode.value = 'error'
  }

  function append(page: FeedEnvelope, own: string): void {
    const knownIds = new Set(view.items.value.map(({ feedItemId }) => feedItemId))
    // When an ad placer is at work, ads from the server are left out and only works are taken.
    const takesAds = !currentAdPlacer(memory)
    const added = page.items.filter(
      ({ feedItemId, itemType }) => !knownIds.has(feedItemId) && (takesAds || itemType === 'content'),
    )
    if (added.length === 0) return
    for (const { itemType, feedItemId } of added) {
      if (itemType === 'content') cursorOfItem.set(feedItemId, own)
    }
    // Nothing is on screen yet, so these entries become the first list and go through `present`.
    if (view.items.value.length === 0) return startWith({ ...page, items: added })
    getHomeFeedStore().appendFeedItems(added)
    view.items.value = [...view.items.value, ...added.map(core.project)]
    reader.setPresented(view.items.value)
    playback.setItems(view.items.value)
    playback.setPrefetchFacts(memory.refreshedRows)
  }

  function startWith(page: FeedEnvelope): void {
    // The later rows are worked in before `present`, which empties them.
    const items: FeedItem[] = page.items.map((item) => reconcileDuplicateReleaseItems(item, memory.refreshedRows))
    getHomeFeedStore().applyFeedPage({ ...page, items })
    core.present(true)
  }

  return {
    reset,
    loadMore,
    /** Null for an entry of the first page. */
    cursorForItem: ({ feedItemId }: FeedContentItem): string | null => cursorOfItem.get(feedItemId) ?? null,
  }
}
