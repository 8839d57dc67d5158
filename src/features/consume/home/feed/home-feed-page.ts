/*
 * Reads pages of the home feed and gives out a result only while the scope it was asked under
 * still holds. A first page asked for during the start waits in a module-wide slot, from which
 * fetchHomeFeedPage takes it at most once; if it is of no use, a fresh request replaces it.
 * Failures come back as results instead of rejections, and a changed scope has its own result that
 * isScopeChanged recognises. Likes and favourites of a good page go to the engagement cache.
 */
import { monotonicNowMs } from '@/platform/clock'
import { engagementCache, type EngagementAcceptor } from '../../content/engagement-cache'
import { captureFeedScope } from './feed-scope'
import { fetchFeed, isFeedPageFilteredEmpty, requestFailureOf, type FeedFetchResult } from './fetch-feed'

export type FeedTab = 'recommend' | 'follow'

const PREFETCH_LIFETIME_MS = 30_000
const FOLLOW_LIMIT = 20
const FIRST_LIMIT = 5
const NEXT_LIMIT = 10

export interface FeedRequestHandle {
  /** Never fails. */
  readonly response: Promise<FeedFetchResult>
  isCurrent(): boolean
  readonly acceptInteraction: EngagementAcceptor
}

interface FeedPrefetch extends FeedRequestHandle {
  readonly startedAt: number
}

/** The first page, asked for while the app still starts. */
const startupSlot: { prefetch: FeedPrefetch | null; isPageAsking: boolean } = { prefetch: null, isPageAsking: false }

const SCOPE_CHANGED: FeedFetchResult = {
  ok: false,
  kind: 'home_feed_scope_changed',
  status: null,
  phase: 'request',
  message: 'home_feed_scope_changed',
}

export const isScopeChanged = (result: FeedFetchResult): boolean =>
  !result.ok && result.kind === 'home_feed_scope_changed'

export function startFeedRequest(tab: FeedTab, cursor: string | null = null): FeedRequestHandle {
  const scope = captureFeedScope()
  // Ties the page's likes and favourites to the session captured above: they do not count for a
  // signed-out viewer or after the session has changed.
  const acceptInteraction = engagementCache.beginRead(() => scope.isSignedIn && scope.isSameSession())
  const isFollow = tab === 'follow'
  // The follow tab asks for 20 whatever the cursor; recommendations ask for 5 at first and 10 with
  // a cursor.
  const limit = isFollow ? FOLLOW_LIMIT : cursor ? NEXT_LIMIT : FIRST_LIMIT
  const response = fetchFeed({ limit, feedType: isFollow ? 'following' : 'recommend', cursor }).catch(requestFailureOf)
  return { response, isCurrent: scope.isCurrent, acceptInteraction }
}

const isYoung = ({ startedAt }: FeedPrefetch): boolean => monotonicNowMs() - startedAt < PREFETCH_LIFETIME_MS
const isUsable = (prefetch: FeedPrefetch): boolean => prefetch.isCurrent() && isYoung(prefetch)
const isWorthShowing = (result: FeedFetchResult): boolean => result.ok && !isFeedPageFilteredEmpty(result.data)

/** Asks for the first page before there is a page to show it, unless that has been done already. */
export function prefetchStartupFeed(): void {
  // The page is already waiting for its own first page, and a prefetch now would ask for the same
  // one twice.
  if (startupSlot.isPageAsking) return
  if (startupSlot.prefetch && isUsable(startupSlot.prefetch)) return
  const prefetch: FeedPrefetch = {
    ...startFeedRequest('recommend'),
    startedAt: monotonicNowMs(),
  }
  startupSlot.prefetch = prefetch
  void prefetch.response.then((result) => {
    const isGood = isWorthShowing(result) && prefetch.isCurrent()
    // Dropping a bad answer lets a later call ask again. The comparison protects a newer prefetch
    // that has taken the slot meanwhile.
    if (!isGood && startupSlot.prefetch === prefetch) startupSlot.prefetch = null
  })
}

export interface HomeFeedPageOptions {
  cursor?: string | null
  useStartupPrefetch?: boolean
  onPrefetchUsed?: (startedAt: number) => void
  /** Whether a fresh request is still wanted when the prefetched page is of no use. */
  canFallback?: () => boolean
}

/** Reads a page of the home feed. What it says of likes and favourites is remembered. */
export async function fetchHomeFeedPage(tab: FeedTab, options: HomeFeedPageOptions = {}): Promise<FeedFetchResult> {
  const { cursor = null, useStartupPrefetch, onPrefetchUsed, canFallback } = options
  const isFirstPage = useStartupPrefetch && tab === 'recommend' && !cursor
  const prefetch = isFirstPage ? takeStartupPrefetch() : undefined
  let handle: FeedRequestHandle = prefetch ?? startFeedRequest(tab, cursor)
  if (isFirstPage) startupSlot.isPageAsking = true
  let result = await handle.response
  if (isFirstPage) startupSlot.isPageAsking = false
  if (!handle.isCurrent()) return SCOPE_CHANGED
  if (prefetch) {
    // Age is measured again after the wait: a prefetch taken at 29 s and answered 3 s later is 32
    // s old and is replaced.
    if (isWorthShowing(result) && isYoung(prefetch)) onPrefetchUsed?.(prefetch.startedAt)
    else {
      // A caller that no longer wants the page gets the scope-changed result too, although the
      // scope has held.
      if (canFallback && !canFallback()) return SCOPE_CHANGED
      // The handle is replaced along with the result, so that likes are accepted under the request
      // that read them. No cursor is needed, as a prefetch is only used for the first page.
      handle = startFeedRequest(tab)
      result = await handle.response
      if (!handle.isCurrent()) return SCOPE_CHANGED
    }
  }
  if (result.ok) rememberEngagement(result.data.items, handle.acceptInteraction)
  return result
}

function takeStartupPrefetch(): FeedPrefetch | undefined {
  const { prefetch } = startupSlot
  // Emptied even when the prefetch turns out to be stale, so it cannot be taken twice.
  startupSlot.prefetch = null
  return prefetch && isUsable(prefetch) ? prefetch : undefined
}

function rememberEngagement(
  items: Extract<FeedFetchResult, { ok: true }>['data']['items'],
  accept: EngagementAcceptor,
): void {
  for (const item of items) {
    if (item.itemType !== 'content') continue
    accept(item.releaseId, 'like', item.viewerLiked)
    accept(item.releaseId, 'favorite', item.viewerFavorited)
  }
}
