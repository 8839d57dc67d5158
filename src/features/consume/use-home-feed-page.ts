/*
 * Builds the home feed out of its parts and gives the page one object to work with. The parts
 * share the refs of the view, the plain state in memory and a core object through which they call
 * one another. A change of entry goes from the view's index to the presentation, the playback, the
 * danmaku and the paging, while a change of tab starts a new load. The parts need each other in a
 * ring, so the early ones get arrow functions that look up later constants when called; calling
 * one of these during setup, before its constant is set, would throw.
 */
import { hasConsumerSession, navigateToLogin } from '@/features/account/session-guard'
import { minorModeViewingBlock } from '@/features/minor-mode/minor-mode-state'
import { startMinorModeHeartbeat } from '@/features/minor-mode/viewing-heartbeat'
import { onPageHidden } from '@/platform/layers'
import { getPageCache, type PageCache } from '@/platform/page-cache'
import { openPage } from '@/platform/page-host'
import { nativePlatformName } from '@/platform/system-info'
import type { PublicContentCard } from './content/public-content-card'
import type { EntryVideoWarmer } from './home/feed/episode-handoff'
import { createFeedEngagement } from './home/feed/feed-engagement'
import { describeFeedFailure, writeFeedFailure, type FeedFailureRecord } from './home/feed/feed-failure-log'
import { useFeedLifecycle } from './home/feed/feed-lifecycle'
import { createFeedLoading, FOLLOW_ACTION } from './home/feed/feed-loading'
import { useFeedObservers } from './home/feed/feed-observers'
import { createFeedPaging } from './home/feed/feed-paging'
import { createFeedPresentation } from './home/feed/feed-presentation'
import { createFeedReader } from './home/feed/feed-reader'
import { createFeedRetries, retryLater, type ScheduleRetry } from './home/feed/feed-retries'
import { captureFeedScope } from './home/feed/feed-scope'
import { createFullPlayer, type PreviewEndMode } from './home/feed/full-player'
import { createHomeFeedMemory, createHomeFeedView, type HomeFeedCore, type PlaceAd } from './home/feed/home-feed-core'
import { fetchHomeFeedPage, type FeedTab } from './home/feed/home-feed-page'
import { getHomeFeedStore } from './home/feed/home-feed-store'
import { setHomeTabIntent } from './home/feed/home-tab-intent'
import { createLateDanmaku } from './home/feed/late-danmaku'
import { createLateHandoffPreparer } from './home/feed/late-episode-handoff'
import { createLateWatchReward } from './home/feed/late-watch-reward'
import { createPreviewRenewal } from './home/feed/renew-preview'
import { renewWatchDescriptor } from './home/feed/renew-watch-descriptor'
import { discardHomeDanmakuLoginIntent } from './danmaku/danmaku-login-intent'
import { createPlaybackAnalytics } from './playback/analytics/playback-analytics'
import { cancelUnofferedEntryWarmup, startEntryVideoWarmup } from './playback/entry-video/entry-warmup'
import { useHomePlayback } from './use-home-playback'

const HOME = '/pages/consume/home'
const SEARCH = '/pages/consume/search'

export interface HomeFeedPageSetup {
  pageCache?: PageCache
  onFeedRequestFailure?: (record: FeedFailureRecord) => void
  scheduleRetry?: ScheduleRetry
  /** What may happen when a preview ends. */
  previewEndMode?: () => PreviewEndMode
}

/**
 * Adapts the warmup functions to what the handoff preparer expects; the result of a start is
 * dropped, so the preparer cannot wait for it.
 */
const entryVideoWarmer: EntryVideoWarmer = {
  warm: (target, prepared) => void startEntryVideoWarmup(target, prepared),
  discard: cancelUnofferedEntryWarmup,
}

/**
 * Binds the home feed to its page: the list, what plays in it, and what the viewer does with it. Call it in the page's
 * setup; it ends with the page.
 */
export function useHomeFeedPage(setup: HomeFeedPageSetup = {}) {
  const { pageCache = getPageCache(), scheduleRetry = retryLater, onFeedRequestFailure = writeFeedFailure } = setup
  const host = __PHONE__ ? 'app' : 'browser'
  const view = createHomeFeedView()
  const memory = createHomeFeedMemory()
  const rewardClock = createLateWatchReward()
  const analytics = createPlaybackAnalytics('home')
  // Passed as a function, so that the heartbeat reads the visibility of the moment and not that of
  // the setup.
  const heartbeat = startMinorModeHeartbeat(() => memory.isVisible)

  // Paging and presentation are created further down. The reader may hold these callbacks now, but
  // must not call them before the setup has reached those lines.
  const reader = createFeedReader({
    captureScope: () => captureFeedScope().isCurrent,
    cursorForItem: (item) => paging.cursorForItem(item),
    fetch: fetchPage,
    onUpdate: (rows) => presentation.takeRows(rows),
  })

  /** The page that was asked for while the app started serves the load that it was reserved for. */
  function fetchPage(cursor: string | null) {
    // A first page has no cursor. It takes the reserved timing and clears it, so one load at most
    // uses the startup request; a later refresh finds null and fetches afresh. A page with a
    // cursor leaves the reservation alone.
    const timing = cursor ? null : memory.reservedTiming
    if (!cursor) memory.reservedTiming = null
    if (!timing) return fetchHomeFeedPage(view.feedTab.value, { cursor })
    // Copied now, to be compared later: once memory.sequence has moved on or the page has ended,
    // canFallback refuses a second request for this load.
    const { sequence } = memory
    return fetchHomeFeedPage(view.feedTab.value, {
      useStartupPrefetch: true,
      // The early request began before this load did, so its own start is what the timing must
      // record.
      onPrefetchUsed: (startedAt) => void (timing.feedRequestAt = startedAt),
      canFallback: () => memory.isAlive && memory.sequence === sequence,
    })
  }

  const playback = useHomePlayback({
    host,
    analytics,
    // Asked again at each update of the figures, so a list that is loading or a minor mode block
    // stops the counting without a call from here.
    analyticsVisible: () =>
      memory.isVisible && view.mode.value === 'ready' && !minorModeViewingBlock.value && !memory.isVisualSeed,
    refreshDescriptor: (...request) => renewPreview(...request),
    resolveDescriptor: (item) => reader.read(item),
    renewWatchDescriptor: (item) => renewWatchDescriptor(reader, item),
    circular: isCircular,
    onPreviewEnded: (snapshot) => fullPlayer.onPreviewEnded(snapshot),
  })

  onPageHidden(playback.setCovered)

  // The feed wraps around when nothing more can be fetched and at least two works are in it. Ads
  // do not count: one work between two ads makes no ring. While a cursor is left, the last entry
  // is not the end, and wrapping there would skip what is still to come.
  function isCircular(): boolean {
    const works = view.items.value.filter(({ itemType }) => itemType === 'content')
    return !view.recommendationCursor.value && works.length >= 2
  }

  const activeItem = () => view.items.value[view.activeIndex.value]
  // What the parts below are given instead of each other. Its methods look up their target when
  // called, which is why it can be built before loading, paging, presentation, engagement and
  // danmaku exist.
  const core: HomeFeedCore = {
    view,
    memory,
    playback,
    reader,
    pageCache,
    // Adds the network type known at the time of the failure, then hands the finished record to
    // the caller's handler or, without one, to the failure log.
    onFeedRequestFailure: (failure, context) =>
      onFeedRequestFailure(describeFeedFailure(failure, context, memory.networkType)),
    activeItem,
    // Gives undefined for an ad as well as for an empty list, so callers need a single check
    // before they treat the entry as a work.
    activeContentItem: () => {
      const item = activeItem()
      return item?.itemType === 'content' ? item : undefined
    },
    load: (options) => loading.load(options),
    loadMore: (isForced) => paging.loadMore(isForced),
    reset: () => loading.reset(),
    present: (restoresDraft) => presentation.present(restoresDraft),
    project: (item) => engagement.project(item),
    askForLogin: (action) => void (view.loginAction.value = action),
    // Answers at once and does not wait for a login. On false the action is already in
    // loginAction, so a caller has nothing to do but stop.
    requireSession(action) {
      if (hasConsumerSession()) return true
      view.loginAction.value = action
      return false
    },
    bindDanmaku: () => danmaku.bind(),
    resetDanmaku: () => danmaku.reset(),
    restoreDraft: () => danmaku.restoreDraft(),
  }
  const paging = createFeedPaging(core)
  const presentation = createFeedPresentation(core)
  const retries = createFeedRetries(core, scheduleRetry)
  // Needs the three parts made before it as values, not through the core, so it must come after
  // them.
  const loading = createFeedLoading(core, { paging, presentation, retries })
  const engagement = createFeedEngagement(core)
  const danmaku = createLateDanmaku(core)
  // On iOS the page's own video starts as quickly.
  const preparer = createLateHandoffPreparer(nativePlatformName() === 'ios' ? undefined : entryVideoWarmer)
  const fullPlayer = createFullPlayer(core, { analytics, preparer, previewEndMode: setup.previewEndMode })
  const renewPreview = createPreviewRenewal(core, fullPlayer.endMode)
  const observers = useFeedObservers(core, { host, heartbeat, rewardClock, preparer })
  const lifecycle = useFeedLifecycle(core, {
    retries,
    danmaku,
    heartbeat,
    preparer: { update: observers.updatePreparer, clear: preparer.clear },
    readLikesAsKnown: engagement.readAsKnown,
    forgetOpening: fullPlayer.forgetOpening,
    pauseWatchReward: rewardClock.pause,
    // The preparer and the observers, which could start new work, go first; the playback and then
    // its analytics go last, because the playback still reports the end of a viewing while it is
    // disposed.
    dispose() {
      preparer.clear()
      observers.dispose()
      reader.clear()
      paging.reset()
      engagement.dispose()
      danmaku.dispose()
      playback.dispose()
      analytics.dispose()
    },
  })

  // Clears both the stored intent and the copy in memory; with one left, a danmaku meant for an
  // earlier entry could still be taken up.
  function dropDanmakuIntent(): void {
    discardHomeDanmakuLoginIntent()
    memory.danmakuIntent = null
  }

  function onTab(tab: FeedTab): void {
    // Comes before any change, so a viewer without a session stays on the present tab and is asked
    // to log in.
    if (tab === 'follow' && !core.requireSession(FOLLOW_ACTION)) return
    if (tab === view.feedTab.value) return
    dropDanmakuIntent()
    view.feedTab.value = tab
    getHomeFeedStore().setFeedTab(tab)
    void loading.load({ feedType: tab })
  }

  function onActiveIndex(index: number): void {
    // Passes over reports that come before the list is ready, repeat the present index or point
    // past the list. Without the second check the same video would be activated again.
    if (view.mode.value !== 'ready' || index === view.activeIndex.value || !view.items.value[index]) return
    // A swipe on the visible page gives up the danmaku that waits for a login. A change on a
    // hidden page keeps it.
    if (memory.isVisible) dropDanmakuIntent()
    bringOnStage(index)
  }

  // Puts an entry on stage. The index is set first, because the core's active entry is read from
  // it by the steps that follow.
  function bringOnStage(index: number): void {
    view.activeIndex.value = index
    presentation.reconcile(index, true)
    playback.activate(index)
    // The playback empties these facts whenever it takes a new list, so they are handed over again
    // after the activation.
    playback.setPrefetchFacts(memory.refreshedRows)
    danmaku.bind()
    void paging.loadMore()
  }

  /** Takes effect at once. What is on stage stays there; when it is gone, the entry in its place follows. */
  function placeAd(place: PlaceAd): void {
    // Remembers the entry itself, since rearranging can shift its index.
    const active = activeItem()
    memory.placeAd = place
    presentation.rearrange()
    const items = view.items.value
    // Compares objects, not ids: the same entry at the same index needs nothing, while a row that
    // was rebuilt counts as gone.
    if (!active || items[view.activeIndex.value] === active) return
    const index = items.includes(active) ? items.indexOf(active) : view.activeIndex.value
    // Keeps the index inside the list. If the last of four entries was active and is gone, index 3
    // becomes 2; an empty list gives 0.
    bringOnStage(Math.max(0, Math.min(index, items.length - 1)))
  }

  function retryFeed(): void {
    const isListEmpty = view.items.value.length === 0
    // An empty list with a cursor means that earlier pages left nothing to show but more can
    // follow. Going on from the cursor avoids fetching those pages again; every other case starts
    // a fresh load.
    if (view.feedTab.value === 'recommend' && isListEmpty && view.recommendationCursor.value) {
      void paging.loadMore(true)
      return
    }
    view.mode.value = 'loading'
    void loading.load({ feedType: view.feedTab.value })
  }

  async function confirmLogin(): Promise<void> {
    // Read before it is cleared, as clearing also closes the question on the page.
    const action = view.loginAction.value
    view.loginAction.value = null
    // Left for the home page to find after the login, so that it opens on the tab the viewer had
    // asked for.
    if (action === FOLLOW_ACTION) setHomeTabIntent('follow')
    await navigateToLogin(HOME, { gate: true })
  }

  // Spreads the refs of the view, not their values, so the page and the parts keep working on the
  // same state.
  return {
    ...view,
    playback,
    isCircular,
    onTab,
    onActiveIndex,
    placeAd,
    retryFeed,
    retryRecommendations: () => void paging.loadMore(true),
    openTag: (tag: string) => void openPage(SEARCH, { tag }),
    openSearch: () => void openPage(SEARCH),
    closeMinorMode: lifecycle.closeMinorMode,

    requireHomeInteractionSession: core.requireSession,
    dismissLogin: () => void (view.loginAction.value = null),
    confirmLogin,
    like: engagement.like,
    favorite: engagement.favorite,
    interactionUnconfirmed: engagement.interactionUnconfirmed,
    interactionPending: engagement.interactionPending,
    openCard: fullPlayer.openCard,
    watchFull: fullPlayer.watchFull,
    previewCountdown: fullPlayer.previewCountdown,
    comment(card: PublicContentCard): void {
      if (core.requireSession('查看和发表评论')) view.commentsTarget.value = card
    },
    closeComments: () => void (view.commentsTarget.value = null),
    // Closes the comments before asking, so that the login question does not stand together with
    // them.
    requestCommentLogin(): void {
      view.commentsTarget.value = null
      core.askForLogin('发表评论')
    },
    share: (card: PublicContentCard) => void (view.shareTarget.value = card),
    closeShare: () => void (view.shareTarget.value = null),

    danmakuState: danmaku.state,
    danmakuEnable: danmaku.enable,
    danmakuDisable: danmaku.disable,
    danmakuCompose: danmaku.compose,
    danmakuCloseComposer: danmaku.closeComposer,
    danmakuUpdateDraft: danmaku.updateDraft,
    danmakuSubmit: danmaku.submit,
    danmakuExpired: danmaku.expired,
  }
}
