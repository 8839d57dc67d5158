/*
 * Assembles the player page from parts that share one `core`: the refs the page shows, a plain
 * memory of the current work and episode, the playback and the danmaku. Loading and switching get
 * the same analytics, neighbours and progress objects, so both act on one state. The page's hooks
 * drive it all: load reads the query and starts, show and hide resume and pause, and unload or the
 * end of the scope disposes it once. Watchers cover what depends on several parts, such as going
 * on to the next episode when a sheet closes.
 */
import { computed, onScopeDispose, watch } from 'vue'
import { getConsumerSession } from '@/api/consumer-auth'
import { navigateToLogin } from '@/features/account/session-guard'
import { minorModeViewingBlock, minorModeEnabled } from '@/features/minor-mode/minor-mode-state'
import { afterMinorModeRefresh } from '@/features/minor-mode/minor-mode-status'
import { withQuery } from '@/lib/query'
import { onPageHidden } from '@/platform/layers'
import { showToast } from '@/platform/messages'
import { onHide, onLoad, onShow, onUnload, openPage } from '@/platform/page-host'
import { usePagePopGestureLock } from '@/platform/page-pop-gesture'
import { fetchPlaybackDescriptor } from './content/fetch-playback-descriptor'
import type { PlaybackDescriptor } from './content/playback-descriptor'
import { cancelEntryWarmup } from './playback/entry-video/entry-warmup'
import { buildEpisodePlayerModel } from './player/episode-player-model'
import { createEpisodeAnalytics } from './player/page/episode-analytics'
import { useEpisodeInAddress } from './player/page/episode-in-address'
import { createEpisodeLoading } from './player/page/episode-loading'
import { createEpisodeNeighbours } from './player/page/episode-neighbours'
import { createEpisodeSwitching } from './player/page/episode-switching'
import { useFollowedPlayback } from './player/page/follow-playback'
import { useMinorModePause } from './player/page/minor-mode-pause'
import { followPhone } from './player/page/page-listeners'
import { useNetworkReturn } from './player/page/network-return'
import { readPlayerPageQuery } from './player/page/page-query'
import { feedPictureOf, startPlayerPage } from './player/page/page-start'
import { createPlayerBack } from './player/page/player-back'
import { createPlayerEngagement } from './player/page/player-engagement'
import {
  createPlayerPageMemory,
  createPlayerPageView,
  dropEntryVideo,
  keepPlace,
  type PlayerPageCore,
} from './player/page/player-page-core'
import { usePlayerSession } from './player/page/player-session'
import { createProgressTracking } from './player/page/progress-tracking'
import { useViewingCount } from './player/page/viewing-count'
import { entryVideoOf } from './player/view/player-card-state'
import { useEpisodeDanmaku, useEpisodePlayback } from './use-episode-playback'
import { useVideoPresentation } from './use-video-presentation'

const PLAYER = '/pages/consume/player'
const DRAMA_DETAIL = '/pages/consume/drama-detail'

/** Plays the episodes of a work for the page that shows them. Call it in the page's setup; it ends with the page. */
export function usePlayerPage() {
  const host = __PHONE__ ? 'app' : 'browser'
  const view = createPlayerPageView()
  const memory = createPlayerPageMemory(getConsumerSession().captureSession())
  const playback = useEpisodePlayback({
    host,
    refreshDescriptor,
    // A getter, so playback sees the entry video as it is at the moment of asking.
    nativeEntryActive: () => view.entryVideo.value !== null,
  })
  const presentation = useVideoPresentation(playback.surface, () => view.model.value?.episodeId ?? null, {
    keepLandscapeOnEpisodeChange: true,
  })
  const danmaku = useEpisodeDanmaku(playback)

  // Asks anew for the episode that the memory names at the time of the call; from `current` it
  // takes just the token of the watch grant, if there is one. A failed request gives null instead
  // of throwing a result at the caller.
  async function refreshDescriptor(current: PlaybackDescriptor): Promise<PlaybackDescriptor | null> {
    const { releaseId, episodeId, shareToken } = memory
    const watchContinuation = current.watchGrant?.token
    const options = { watchContinuation, shareToken: shareToken ?? undefined }
    const result = await fetchPlaybackDescriptor(releaseId, episodeId, options)
    return result.ok ? result.data : null
  }

  // `load`, `reload` and `checkSession` use constants declared further down. That works because
  // the arrows look them up when called; calling one before `loading` and `session` exist would
  // throw.
  const core: PlayerPageCore = {
    view,
    memory,
    playback,
    danmaku,
    isLandscape: () => presentation.fullscreen.value,
    buildModel: (request) => buildEpisodePlayerModel({ host, ...request }),
    load: (releaseId, episodeId, options) => loading.load(releaseId, episodeId, options),
    reload: () => void loading.load(memory.releaseId, memory.episodeId),
    checkSession: (reloads) => session.check(reloads),
    openComments(focusCommentId = '') {
      // Checked here and not in the page's own `openComments`, so every part that opens comments
      // through the core meets the same limit.
      if (minorModeEnabled.value || minorModeViewingBlock.value) return
      view.focusCommentId.value = focusCommentId
      view.isCommentsOpen.value = true
    },
    closeComments() {
      view.isCommentsOpen.value = false
      view.focusCommentId.value = ''
    },
  }
  const viewing = useViewingCount(core)
  const neighbours = createEpisodeNeighbours(core)
  const progress = createProgressTracking()
  const analytics = createEpisodeAnalytics(core)
  const loading = createEpisodeLoading(core, { analytics, neighbours, progress })
  const switching = createEpisodeSwitching(core, { analytics, neighbours, progress })
  // Takes `readViewer` from `loading` directly, not through an arrow, so it has to be created
  // after it.
  const session = usePlayerSession(core, { neighbours, progress, readViewer: loading.readViewer })
  const engagement = createPlayerEngagement(core, askForLogin)
  const back = createPlayerBack(core, presentation.exitLandscape)
  // There is more to close than the page.
  usePagePopGestureLock(() => memory.isEnteredFromHome || presentation.fullscreen.value)
  const minorModePause = useMinorModePause(core, { neighbours, heartbeat: viewing })
  useFollowedPlayback(core, { viewing, analytics, progress, neighbours, switching })
  useNetworkReturn(core)
  useEpisodeInAddress(view)
  // A layer over the page is reported separately from the page being hidden, which goes through
  // `setPageVisible` below.
  onPageHidden(playback.setCovered)
  let stopPhone: (() => void) | undefined
  // A wish that is granted once: set on load, cleared by the first turn to landscape.
  let wantsLandscape = false

  const hasDrawer = computed(
    () =>
      view.isShareOpen.value ||
      view.isCommentsOpen.value ||
      view.isSelectorOpen.value ||
      danmaku.state.value.composerOpen,
  )

  function askForLogin(): void {
    const { releaseId, episodeId } = memory
    // Before a work is known there is nothing to come back to after the login, so the request is
    // dropped.
    if (!releaseId) return
    const route = withQuery(PLAYER, { releaseId, episodeId, clean: view.isCleanMode.value ? '1' : null })
    void navigateToLogin(route, { gate: true })
  }

  // It may have loaded another quality than the one that plays now.
  watch(
    playback.surface,
    (surface) => {
      // The sync flush runs this within the assignment of the surface, so code that follows it no
      // longer finds an entry video that does not match. An empty surface leaves the entry video
      // as it is.
      if (surface && !entryVideoOf({ episodeEntry: view.entryVideo.value, surface })) dropEntryVideo(view)
    },
    { flush: 'sync' },
  )
  // Each of these can hold back the next episode. The watcher fires on opening as well as on
  // closing, so it is `tryAutoAdvance` that decides whether the way is free.
  watch(
    [view.isShareOpen, view.isCommentsOpen, view.isSelectorOpen, presentation.fullscreen, danmakuIsWritten],
    switching.tryAutoAdvance,
  )
  // The ratio is null until the size of the video is known. Visibility is watched too: if the size
  // arrives while the page is hidden, the turn happens when it is shown again.
  watch([view.isVisible, presentation.landscapeRatio], ([isVisible, ratio]) => {
    if (!wantsLandscape || !isVisible || ratio === null) return
    // Cleared before turning, so the ratio of a later episode does not turn the phone again after
    // the viewer has turned it back.
    wantsLandscape = false
    presentation.enterLandscape()
  })

  function danmakuIsWritten(): boolean {
    return danmaku.state.value.composerOpen
  }

  onLoad(async (raw) => {
    // This and the picture are set before the wait below, so they already hold while the status of
    // minor mode is being refreshed.
    memory.isEnteredFromHome = raw.source === 'home-feed'
    view.entryPicture.value = feedPictureOf(raw)
    await new Promise<void>(afterMinorModeRefresh)
    // The page can be left during the wait. `dispose` has then run already and will not run again,
    // so the warmup is cancelled here by the token from the query, and `followPhone` must not
    // start listeners that nobody would stop.
    if (memory.isUnloaded) return cancelEntryWarmup(raw.entryVideo ?? '')
    wantsLandscape = raw.landscape === '1'
    stopPhone = followPhone(neighbours)
    startPlayerPage(core, readPlayerPageQuery(raw, minorModeEnabled.value))
  })
  onShow(() => {
    neighbours.show()
    view.isVisible.value = true
    back.forgetLeaving()
    core.checkSession(true)
    // While viewing is blocked, playback is not told that the page is visible again.
    if (!minorModeViewingBlock.value) playback.setPageVisible(true)
    minorModePause.goOn()
    if (!minorModeEnabled.value) danmaku.show()
  })
  onHide(() => {
    view.isVisible.value = false
    viewing.pause()
    memory.nextEpisodeId = null
    neighbours.reset()
    playback.setPageVisible(false)
    progress.hide()
    danmaku.hide()
  })
  onUnload(dispose)
  // Both hooks lead to the same function. Whichever comes first does the work, and the
  // `isUnloaded` check turns the other into nothing.
  onScopeDispose(dispose)

  function dispose(): void {
    if (memory.isUnloaded) return
    // Analytics end first, while the memory, the entry video and the playback are still as they
    // were.
    analytics.dispose()
    cancelEntryWarmup(memory.offeredVideoToken)
    dropEntryVideo(view)
    memory.isUnloaded = true
    engagement.dispose()
    neighbours.reset()
    memory.access = null
    // Moves on with the access already cleared, so work begun under the old generation can be told
    // from the current one.
    memory.generation += 1
    // Undefined if the page was left before its load got this far.
    stopPhone?.()
    progress.dispose()
    danmaku.dispose()
    playback.dispose()
  }

  return {
    ...view,
    playback,
    presentation,
    neighbours,
    danmaku,
    hasDrawer,
    goBack: back.goBack,
    askForLogin,
    closeComments: core.closeComments,
    like: () => engagement.toggle('like'),
    favorite: () => engagement.toggle('favorite'),
    retry(): void {
      // The place has to be noted before the reload starts, so that the episode can go on from
      // there.
      keepPlace(core)
      core.reload()
    },
    pickEpisode: switching.pick,
    swipeTo(episodeId: string): void {
      const { releaseId } = view.model.value ?? {}
      // Without a model there is no work to swipe within, and the swipe is ignored.
      if (releaseId !== undefined) switching.switchEpisode(releaseId, episodeId, 'swipe')
    },
    /** The cards have come to rest. */
    settle(episodeId: string): void {
      // Coming to rest on another card leaves the jump pending; just its own target ends it.
      if (view.jumpTargetId.value === episodeId) view.jumpTargetId.value = null
    },
    /** The native player gave up: the page's own video goes on where it was. */
    replaceEntryVideo(surfaceId: string, positionSeconds?: number): void {
      // A late message about an earlier surface must not disturb the one that plays now.
      if (surfaceId !== playback.surface.value?.surfaceId) return
      dropEntryVideo(view)
      // Compared with undefined because 0 is a real position: it binds the surface again at the
      // start, while a missing position binds nothing.
      if (positionSeconds !== undefined) playback.rebindSurface(surfaceId, positionSeconds)
    },
    openDetail: () => void openPage(DRAMA_DETAIL, { releaseId: view.model.value?.releaseId }),
    toggleCleanMode(): void {
      if (view.model.value) view.isCleanMode.value = !view.isCleanMode.value
    },
    openShare(): void {
      if (view.model.value?.releaseId.trim()) view.isShareOpen.value = true
    },
    openComments(): void {
      if (view.model.value?.releaseId) core.openComments()
    },
    openSelector(): void {
      const model = view.model.value
      if (!model) return
      if (model.episodeIds.length === 0) return void showToast({ text: '暂无可选集分集' })
      // The other two sheets close first, so the selector does not open together with one of them.
      view.isShareOpen.value = false
      core.closeComments()
      view.isSelectorOpen.value = true
    },
  }
}
