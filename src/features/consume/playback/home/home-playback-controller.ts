/*
 * Builds the parts of home playback around one shared state and offers them as a single
 * controller. The parts reach the player and each other through `core`. Player snapshots enter by
 * `takePlayerSnapshot`, which stores them, sends failures to the refresh or the recovery, and
 * decides what follows the end of a preview. Changes leave by `publish`, which brings the loading
 * notice up to date and hands every listener the same frozen snapshot. After `dispose` no listener
 * is told of changes any more.
 */
import { PlayerController } from '@/components/consume/player-controller'
import { CONTROLLABLE_STATES } from '@/components/consume/player-states'
import type { PlayerSnapshot } from '@/components/consume/player-types'
import { createListeners } from '@/lib/listeners'
import type { FeedItem } from '../../content/feed-item'
import { isSameContentItem } from '../../content/feed-item-identity'
import { previewPosterUrlOf } from '../feed-item-preview'
import { createLoadingDelay } from '../loading-delay'
import { createPlaybackEligibility, type PlaybackNetwork } from '../playback-eligibility'
import { systemTimers } from '../playback-timers'
import { createActivation } from './activation'
import { createDescriptorRefresh } from './descriptor-refresh'
import {
  activeContentItem,
  canSeekNow,
  canToggleWhileWaiting,
  isRefusedAddress,
  isWaitingForPicture,
} from './home-playback-rules'
import { createHomePlaybackState } from './home-playback-state'
import type { HomePlaybackCore, HomePlaybackOptions, HomePlaybackSnapshot } from './home-playback-types'
import { createPlaybackPlace } from './playback-place'
import { createPlaybackRecovery } from './playback-recovery'
import { createPlaybackStatus } from './playback-status'
import { createPlaybackVisibility } from './playback-visibility'
import { createPreviewBehind } from './preview-behind'
import { createResourceWindow, type PreloadPoster } from './resource-window'
import { createSeekGesture } from './seek-gesture'
import { createWatchRenewal } from './watch-renewal'

/**
 * Reports success at once, so that loading ahead never waits for posters nobody loads.
 */
const withoutPosters: PreloadPoster = (_url, onDone) => {
  onDone(true)
  return { cancel: () => {} }
}

export type HomePlaybackController = ReturnType<typeof createHomePlaybackController>

/** Plays one entry of the home feed at a time, and tells listeners of every change in one record. */
export function createHomePlaybackController(options: HomePlaybackOptions) {
  const { adapter, host, autoplay = true } = options
  const timers = {
    schedule: options.schedule ?? systemTimers.schedule,
    cancelScheduled: options.cancelScheduled ?? systemTimers.cancelScheduled,
  }
  const player = new PlayerController(adapter)
  const stateOf = createHomePlaybackState(player.getSnapshot())
  const state = stateOf('controller')
  const status = createPlaybackStatus(stateOf('status'))
  const place = createPlaybackPlace(stateOf('place'), player)
  const listeners = createListeners<[snapshot: HomePlaybackSnapshot]>()
  const loading = createLoadingDelay(publish, timers)

  const core: HomePlaybackCore = {
    state,
    options,
    timers,
    player,
    publish,
    eligibility() {
      const { network, resourceAvailability } = state
      return createPlaybackEligibility({ host, network, resourceAvailability })
    },
    bindPlayer(request, quality) {
      state.activeQuality = quality
      player.bind(request)
    },
    unbindPlayer() {
      state.activeQuality = null
      player.unbind()
    },
    status,
    place,
    // Getters, because these parts are created further down and need `core` themselves. A plain
    // property would read the constant before its initialisation and throw. For the same reason no
    // part may use another while it is being created.
    get activation() {
      return activation
    },
    get gesture() {
      return gesture
    },
    get recovery() {
      return recovery
    },
    get refresh() {
      return refresh
    },
  }
  const recovery = createPlaybackRecovery(core, stateOf('recovery'))
  const refresh = createDescriptorRefresh(core)
  const syncWatchRenewal = createWatchRenewal(core)
  const resourceWindow = createResourceWindow({
    policy: options.preloadPolicy ?? 'resource-window',
    ensureDescriptor: refresh.ensureDescriptor,
    preloadPoster: options.preloadPoster ?? withoutPosters,
    posterUrlFor: previewPosterUrlOf,
    isBudgetConstrained: options.isPreloadBudgetConstrained,
  })
  const activation = createActivation(core, stateOf('activation'), { resourceWindow, loading })
  const gesture = createSeekGesture(core, stateOf('gesture'))
  const behind = createPreviewBehind(core)
  const visibility = createPlaybackVisibility(core, stateOf('visibility'), { resourceWindow, activate })
  // Comes after all the parts: from here on a snapshot may arrive, and handling it needs every one
  // of them.
  const stopListening = [resourceWindow.subscribe(publish), player.subscribe(takePlayerSnapshot)]

  // The loading delay is updated first, since the snapshot reads `isShown` and `isLong` from it.
  function publish(): void {
    loading.update(isWaitingForPicture(state))
    syncWatchRenewal()
    listeners.tell(getSnapshot())
  }

  function getSnapshot(): HomePlaybackSnapshot {
    return Object.freeze({
      autoplay,
      activeIndex: state.activeIndex,
      activeFeedItemId: state.activeFeedItemId,
      activeQuality: state.activeQuality,
      eligibility: core.eligibility(),
      descriptorState: state.descriptorState,
      player: state.player,
      resumeProgress: state.resumeProgress,
      canSeek: canSeekNow(state, state.player) && state.player.durationSeconds > 0,
      canToggleWhileWaiting: canToggleWhileWaiting(state),
      playbackRequested: state.playbackRequested,
      showLoading: loading.isShown,
      isLoadingLong: loading.isLong,
      message: state.message,
      canRetry: state.canRetry,
      seekGestureActive: state.seekGestureActive,
      resourceWindow: resourceWindow.getSnapshot(),
    })
  }

  function takePlayerSnapshot(snapshot: PlayerSnapshot): void {
    // Compared before the state is overwritten, so that repeated `ended` snapshots start the end
    // handling only once.
    const hasJustEnded = snapshot.state === 'ended' && state.player.state !== 'ended'
    state.player = snapshot
    behind.takeSnapshot(snapshot)
    // Once a picture is there and no seek is pending, the player's own position counts and the
    // kept one is given up.
    if (snapshot.firstFrameObserved && state.pendingSeekSeconds === null) place.leaveToPlayer()
    // A snapshot used for returning to the kept place goes no further: listeners don't hear of it,
    // and neither a failure nor an end is read from it.
    if (place.applyPendingSeek(snapshot)) return
    if (snapshot.state === 'failed') takeFailure(snapshot)
    publish()
    // After `publish`, so that listeners learn of the end before a replay changes the player
    // again.
    if (hasJustEnded) endPreview(snapshot)
  }

  // A refused address needs a new one, other failures may be taken over by the recovery, and only
  // what is left is shown to the viewer. The kept place is given up in that last case alone.
  function takeFailure(snapshot: PlayerSnapshot): void {
    if (isRefusedAddress(snapshot)) return refresh.refreshActive('automatic')
    if (recovery.takeFailure(snapshot)) return
    place.leaveToPlayer()
    status.offerRetry(state.descriptorState, '播放失败，请重试')
  }

  function endPreview(snapshot: PlayerSnapshot): void {
    // Asked twice, because `onPreviewEnded` may itself hide the feed or swipe on. A newer player
    // snapshot is another object, so the old decision is then ignored.
    const isStillThere = (): boolean => state.player === snapshot && state.isVisible
    if (!isStillThere() || !state.playbackRequested || state.seekGestureActive) return
    const decision = options.onPreviewEnded?.(getSnapshot()) ?? 'replay'
    if (!isStillThere()) return
    // Without a handler or a decision the preview plays again from 0. For `navigate` nothing
    // happens here, and the video rests at its end.
    if (decision === 'replay') player.seek(0, true)
    if (decision === 'stay') behind.holdEnd()
  }

  /** Only what belongs to changed or missing entries is forgotten. The player isn't touched. */
  function setItems(items: readonly FeedItem[]): void {
    if (state.isDisposed) return
    const byId = new Map(items.map((item) => [item.feedItemId, item]))
    for (const old of state.items) {
      const next = byId.get(old.feedItemId)
      // An ad is kept by its id alone; a work must also have the same content, which a new title
      // doesn't change.
      if (next && (old.itemType === 'ad' || isSameContentItem(old, next))) continue
      refresh.forget(old.feedItemId)
      // Other entries lose only their stored address and running request. The one in play also has
      // a recovery, a noted source and a place, which would otherwise be applied to the new video.
      if (old.feedItemId !== state.activeFeedItemId) continue
      recovery.clear()
      refresh.forgetSource()
      place.forget()
    }
    // Only now, as the loop compares against the old list. A hidden feed loads nothing ahead.
    state.items = items
    if (state.isVisible) resourceWindow.syncWindow(state.activeIndex, items)
  }

  // The limits on automatic tries are lifted before the entry is activated, so that its own first
  // failure finds them fresh.
  function activate(index: number, isRequested = autoplay): void {
    recovery.allowAnotherTry()
    refresh.forgetSource()
    activation.activateAt(index, isRequested)
  }

  function togglePlayback(): boolean {
    if (state.isDisposed || !state.isVisible || !state.activeFeedItemId || state.seekGestureActive) return false
    const isWaiting = canToggleWhileWaiting(state)
    if (!isWaiting && !CONTROLLABLE_STATES.includes(state.player.state)) return false
    // A call pauses a video, too. Its viewer sees that it stands still, and taps to go on.
    activation.setRequested(!state.playbackRequested || state.player.state === 'paused')
    // While waiting, the player has nothing to play or pause; the wish is noted and counts as
    // accepted. Otherwise the player's answer decides. Example: requested but `paused` keeps the
    // wish true, so `play` is called, not `pause`.
    const isAccepted = isWaiting || (state.playbackRequested ? player.play() : player.pause())
    publish()
    return isAccepted
  }

  // The order matters. Listening stops before the player is disposed, so its last snapshot is
  // fetched by hand; listeners are told once more and only then removed. A second call does
  // nothing.
  function dispose(): void {
    if (state.isDisposed) return
    state.isDisposed = true
    recovery.clear()
    loading.stop()
    for (const stop of stopListening) stop()
    resourceWindow.dispose()
    player.dispose()
    state.player = player.getSnapshot()
    publish()
    listeners.clear()
  }

  return {
    getSnapshot,
    subscribe(listener: (snapshot: HomePlaybackSnapshot) => void): () => void {
      // Nothing will change any more, so the listener is told once and not kept.
      if (state.isDisposed) {
        listener(getSnapshot())
        return () => {}
      }
      return listeners.add(listener)
    },
    setItems,
    setNetwork: (network: PlaybackNetwork) => recovery.setNetwork(network),
    activate,
    retry() {
      if (state.isDisposed || !activeContentItem(state)) return
      // The waiting begins anew, and so does what is said of it.
      loading.stop()
      // Comes after `loading.stop`, because the refresh publishes and thereby starts the count
      // again. A manual refresh isn't bound by the limit on automatic ones.
      refresh.refreshActive('manual')
    },
    togglePlayback,
    beginSeekGesture: gesture.begin,
    seekActiveTo: gesture.move,
    endSeekGesture: gesture.end,
    goOnAfterEnd: behind.goOnAfterEnd,
    setCovered: behind.setHidden,
    hide(keepsPosition?: boolean): void {
      behind.releaseEnd()
      visibility.hide(keepsPosition)
    },
    show: visibility.show,
    dispose,
  }
}
