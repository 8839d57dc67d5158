/*
 * Loads the first page of a feed tab and decides what becomes of the list on screen meanwhile.
 * `load` raises `memory.sequence`, `begin` records what the run started under, and after each wait
 * in `load` the run's `isCurrent` is asked again, so an outdated run stops there. A cached page
 * may be presented first; the answer then updates that list, presents a new one, recovers an ended
 * one, leaves the follow tab or is taken as a failure. Pages reach the screen in two steps: they
 * go into the store, then `core.present` shows them.
 */
import { getAccountState } from '@/features/account/account-state'
import { hasConsumerSession } from '@/features/account/session-guard'
import { minorModeViewingBlock, minorModeEnabled } from '@/features/minor-mode/minor-mode-state'
import { monotonicNowMs } from '@/platform/clock'
import type { FeedEnvelope } from '../../content/feed-envelope'
import { reconcileDuplicateReleaseItems } from '../../content/reconcile-release-items'
import { routePerf, type RouteTiming } from '../route-performance'
import { isFeedCacheTokenCurrent, loadFeedCacheToken } from './feed-cache-token'
import { createFeedPageCache, feedCacheOwnerKey } from './feed-page-cache'
import type { createFeedPaging } from './feed-paging'
import type { createFeedPresentation } from './feed-presentation'
import type { createFeedRetries } from './feed-retries'
import { captureFeedScope } from './feed-scope'
import { completeFeedTiming } from './feed-timing'
import { isFeedPageFilteredEmpty, type FeedFailure, type FeedFetchResult } from './fetch-feed'
import type { FeedLoadOptions, HomeFeedCore } from './home-feed-core'
import { isScopeChanged, type FeedTab } from './home-feed-page'
import { getHomeFeedStore } from './home-feed-store'

export const FOLLOW_ACTION = '查看关注'
/**
 * On the follow tab these kinds of failure count like a 401: its cached page is dropped and
 * sign-in is asked for.
 */
const SIGN_IN_KINDS = ['missing_token', 'access_token_required']

interface LoadingParts {
  paging: ReturnType<typeof createFeedPaging>
  presentation: ReturnType<typeof createFeedPresentation>
  retries: ReturnType<typeof createFeedRetries>
}

/** One loading of a first page: what it started under, and what the viewer sees meanwhile. */
interface FeedLoad {
  readonly options: FeedLoadOptions
  readonly tab: FeedTab
  readonly sequence: number
  readonly timing: RouteTiming
  /**
   * The list on screen survives the load: the cache isn't read for it, and an ordinary answer is
   * only reconciled into it.
   */
  readonly staysInPlace: boolean
  /**
   * `begin` fills in the owner's key and `load` adds the cache token, so `recommend.guest` with
   * the token `t1` becomes `recommend.guest.t1`. With null, nothing is read, written or dropped
   * for this run.
   */
  cacheKey: string | null
  token: string | null
  isCachedListShown: boolean
  isCurrent(): boolean
}

/**
 * Loads the first page of a tab. A page from the cache shows at once and stays; the server's answer then only brings it up
 * to date, so nothing jumps under the viewer's finger.
 */
export function createFeedLoading(core: HomeFeedCore, { paging, presentation, retries }: LoadingParts) {
  const { view, memory, reader } = core
  const cache = createFeedPageCache(core.pageCache)
  const store = getHomeFeedStore()

  async function load(options: FeedLoadOptions = {}): Promise<void> {
    // This comes before the sequence is raised, so a call during the block doesn't outdate a load
    // that is under way.
    if (minorModeViewingBlock.value) return
    retries.drop()
    // Must happen before `begin`, which copies the number. It also ends a page read in `readOn`,
    // which compares the same counter after its fetch.
    memory.sequence += 1
    const timing = routePerf.beginRoute()
    const run = begin(options, timing)
    // In minor mode a visual seed is passed over, and the ordinary load goes on.
    if (options.visualSeed && !minorModeEnabled.value) return showSamples(run)
    run.token = await loadFeedCacheToken()
    if (!run.isCurrent()) return drop(run)
    // Without a token the key becomes null as well, so this run goes without the cache.
    run.cacheKey = run.cacheKey && run.token ? `${run.cacheKey}.${run.token}` : null
    await showCachedPage(run)
    if (!run.isCurrent()) return drop(run)
    // Taken after the cache has been read, so the elapsed time covers the request alone.
    const startedAtMs = monotonicNowMs()
    const result = await reader.request()
    if (!run.isCurrent() || isScopeChanged(result)) return drop(run)
    await applyAnswer(run, result, monotonicNowMs() - startedAtMs)
  }

  /** A guest who has become known meanwhile keeps the list, and reads on in it. */
  function drop({ options, sequence }: FeedLoad): void {
    // With the sequence unchanged it was the scope that ended the run, and nobody else will
    // release the `loading` that `begin` put on the tail; `loadMore` would return at it each time.
    // After a newer load the tail is that load's affair.
    if (options.recoverRecommendations && memory.sequence === sequence) view.recommendationTail.value = 'idle'
  }

  function begin(options: FeedLoadOptions, timing: RouteTiming): FeedLoad {
    const { sequence } = memory
    const tab = chooseTab(options.feedType ?? 'recommend')
    // A list that stays until there is another takes nothing from the cache, and needs the addresses that were read for it.
    const skipsCache = options.skipCache || (minorModeEnabled.value && !options.recoverRecommendations)
    view.feedTab.value = tab
    // `present` takes the tab from the store's snapshot, so the store has to know it before any
    // page is shown.
    store.setFeedTab(tab)
    const generation = getAccountState().getSessionGeneration()
    const scope = captureFeedScope()
    if (skipsCache) reader.clear()
    reader.setScope(`${generation}:${tab}`)
    const isUndisturbed = !memory.isBlacklistReloadPending && !memory.danmakuIntent
    const isFirst = options.initialLoad && tab === 'recommend' && !options.visualSeed
    // The timing is reserved for an undisturbed initial load of the recommendations only. Any
    // other load writes null, which also clears what an earlier one reserved.
    memory.reservedTiming = isFirst && isUndisturbed ? timing : null
    const isListGood = view.mode.value === 'ready' && view.items.value.length > 0 && memory.presentedTab === tab
    // A ready list of twelve entries on the same tab stays if the session generation is still 3;
    // if it has gone from 3 to 4, the list is left, since it was loaded under another session.
    const staysInPlace = isListGood && isUndisturbed && !skipsCache && generation === memory.sessionGeneration
    if (!staysInPlace) leaveList()
    else if (view.recommendationTail.value === 'loading') view.recommendationTail.value = 'idle'
    // Stands after the two lines above because both may set the tail to `idle`. While it says
    // `loading`, `loadMore` doesn't start a read beside the recovery.
    if (options.recoverRecommendations) view.recommendationTail.value = 'loading'
    // Only now, since `staysInPlace` compares with the generation of the load before.
    memory.sessionGeneration = generation
    return {
      options: { ...options, skipCache: skipsCache },
      tab,
      sequence,
      timing,
      staysInPlace,
      cacheKey: feedCacheOwnerKey(tab),
      token: null,
      isCachedListShown: false,
      isCurrent: () => memory.sequence === sequence && scope.isCurrent(),
    }
  }

  /** It may still be seen for a moment, but nobody can go on in it. */
  function leaveList(): void {
    paging.reset()
    // Until `present` names a tab again, `loadMore` returns at once and `takeRows` leaves the
    // entries on screen as they are.
    memory.presentedTab = null
  }

  function chooseTab(wanted: FeedTab): FeedTab {
    // Asked first, so that minor mode falls back to the recommendations without a request to sign
    // in.
    if (minorModeEnabled.value) return 'recommend'
    if (wanted === 'recommend' || hasConsumerSession()) return wanted
    core.askForLogin(FOLLOW_ACTION)
    return 'recommend'
  }

  async function showSamples({ isCurrent }: FeedLoad): Promise<void> {
    const { demoFeedItems } = await import('./demo-feed')
    // The import is a wait too, and a newer load may have taken over during it.
    if (!isCurrent()) return
    presentation.clear()
    store.applySamples(demoFeedItems())
    core.present(true)
  }

  async function showCachedPage(run: FeedLoad): Promise<void> {
    const { cacheKey, tab, staysInPlace, options, timing } = run
    // Besides a list that stays, a pending blacklist reload or a danmaku intent rules out the
    // cached page, so these loads wait for the server's answer.
    const mayRead = !staysInPlace && !options.skipCache && !memory.isBlacklistReloadPending && !memory.danmakuIntent
    const page = cacheKey && mayRead ? await cache.read(tab, cacheKey) : null
    if (!run.isCurrent()) return
    // The token is checked once more because it may have been rotated while the entry was being
    // read.
    if (page && isFeedCacheTokenCurrent(run.token)) {
      store.applyFeedPage(page)
      // Gives paging the cached page's cursor and time, so `loadMore` can go on from this list
      // before the first page has been answered.
      if (tab === 'recommend') paging.reset(page)
      core.present(false)
      run.isCachedListShown = true
    } else if (!staysInPlace) {
      presentation.clear(true)
      routePerf.markFeedRequest(timing)
    }
  }

  async function applyAnswer(run: FeedLoad, result: FeedFetchResult, elapsedMs: number): Promise<void> {
    const isDegraded = result.ok && isFeedPageFilteredEmpty(result.data)
    const isListShown = run.staysInPlace || run.isCachedListShown
    // Recovery comes before the other cases because it deals with failed and filtered-empty
    // answers itself: both leave the old list where it is.
    if (run.options.recoverRecommendations) return recover(run, result, isDegraded)
    if (isDegraded && isListShown) return core.loadMore()
    if (!result.ok && run.tab === 'follow' && (result.status === 401 || SIGN_IN_KINDS.includes(result.kind))) {
      return leaveFollowTab(run)
    }
    if (!result.ok) return takeFailure(run, result, { isListShown, elapsedMs })
    // For a list already on screen neither the store nor the cursor is replaced, so reading on
    // continues from the page that is shown.
    if (!isPresented(run)) applyPage(run, result.data)
    if (!isDegraded) await keepPage(run, result.data)
    // `keepPage` waits for the cache, so the run may have been overtaken since the last check.
    if (!run.isCurrent()) return
    if (isPresented(run)) presentation.applyReconciliation()
    else presentAnswer(run)
    core.playback.setPrefetchFacts(memory.refreshedRows)
    await core.loadMore()
  }

  /** Whether the viewer already looks at a list that may stay. */
  const isPresented = ({ staysInPlace, isCachedListShown }: FeedLoad): boolean =>
    staysInPlace || (isCachedListShown && view.mode.value === 'ready' && view.items.value.length > 0)

  function applyPage({ tab }: FeedLoad, page: FeedEnvelope): void {
    store.applyFeedPage(page)
    // The follow tab hands no cursor to paging, and `loadMore` reads on in the recommendations
    // only.
    if (tab === 'recommend') paging.reset(page)
  }

  const reconciled = (page: FeedEnvelope): FeedEnvelope => ({
    ...page,
    items: page.items.map((item) => reconcileDuplicateReleaseItems(item, memory.refreshedRows)),
  })

  function presentAnswer({ sequence, timing, isCachedListShown }: FeedLoad): void {
    core.present(true)
    if (isCachedListShown) return
    void completeFeedTiming(timing, view.items.value, () => memory.sequence === sequence)
  }

  async function keepPage({ cacheKey, tab, token, isCurrent }: FeedLoad, page: FeedEnvelope): Promise<void> {
    if (!cacheKey || !isFeedCacheTokenCurrent(token)) return
    await cache.write(tab, cacheKey, reconciled(page))
    // The token may have been rotated during the write; the entry just written would then hold
    // outdated previews, so it is removed.
    if (!isCurrent() || !isFeedCacheTokenCurrent(token)) await cache.drop(tab, cacheKey)
  }

  /** The list ended in a dead place: a new first page replaces it, if there is one. */
  async function recover(run: FeedLoad, result: FeedFetchResult, isDegraded: boolean): Promise<void> {
    const { mayReplaceList } = run.options
    // `mayReplaceList` is asked only once the answer is there, so it judges the present moment.
    // Without that function a good page replaces the list in any case.
    if (!result.ok || isDegraded || mayReplaceList?.() === false) {
      // The old list stays, and a forced `loadMore` can start another recovery from this state.
      view.recommendationTail.value = 'refresh'
      return
    }
    // Has to precede `present`, which empties `memory.refreshedRows` and with it the later rows
    // that are worked in here.
    const page = reconciled(result.data)
    const isPaused = !core.playback.snapshot.value.playbackRequested
    reader.invalidatePending()
    applyPage(run, page)
    core.present(true)
    // Whoever has stopped the video before hasn't asked for another one.
    if (mayReplaceList && isPaused) core.playback.togglePlayback()
    await keepPage(run, page)
    if (run.isCurrent()) await core.loadMore()
  }

  async function leaveFollowTab({ cacheKey }: FeedLoad): Promise<void> {
    if (cacheKey) await cache.drop('follow', cacheKey)
    core.reset()
    core.askForLogin(FOLLOW_ACTION)
    // Without options the tab is `recommend`, for which the sign-in branch doesn't apply, so this
    // can't go round in circles.
    await load()
  }

  async function takeFailure(
    run: FeedLoad,
    failure: FeedFailure,
    context: { isListShown: boolean; elapsedMs: number },
  ): Promise<void> {
    const { sequence, tab, options } = run
    core.onFeedRequestFailure(failure, { sequence, tab, ...context })
    // The sequence is compared again after the call above, so that no retry is considered for a
    // load that has been replaced. Retries are on unless the options say false.
    if ((options.allowAutoRetry ?? true) && memory.sequence === sequence) retries.consider(failure, { sequence, tab })
    // A list that is shown outlives the failure; only without one does the message go to the store
    // and onto the screen.
    if (!context.isListShown) {
      store.applyFeedError(failure.message)
      core.present(false)
    }
    await core.loadMore()
  }

  function reset(): void {
    reader.clear()
    memory.reservedTiming = null
    leaveList()
    memory.refreshedRows = []
    // Called without `keepsPlace`, so the next list doesn't look for the work that was on stage.
    presentation.clear()
  }

  return { load, reset }
}
