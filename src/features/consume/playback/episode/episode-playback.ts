/*
 * Builds the playback controller of a page from a player, a video surface and modules for
 * requests, seeking, quality, renewal and stalls. They share one mutable state through core;
 * publish turns it into a frozen snapshot for the page and then tells the clock. An episode
 * usually goes through markLoading, then bindDescriptor or markUnavailable; bindSource hands the
 * chosen source to the player, whose snapshots come back through the player reaction. After
 * dispose, publish does nothing and the last snapshot stays.
 */
import { shallowRef } from 'vue'
import { PlayerController } from '@/components/consume/player-controller'
import { createVideoSurfaceBinding } from '@/components/consume/video-surface-binding'
import { isAppVisible, onAppVisibility } from '@/platform/app-visibility'
import type { PlaybackDescriptor, PlaybackSource } from '../../content/playback-descriptor'
import { createLoadingDelay } from '../loading-delay'
import type { PlaybackClock } from '../playback-clock'
import {
  canPlayDescriptor,
  createPlaybackEligibility,
  toDescriptorState,
  type PlaybackNetwork,
  type ResourceAvailability,
} from '../playback-eligibility'
import { createDescriptorRenewal } from './descriptor-renewal'
import { createEpisodeClock } from './episode-clock'
import {
  chooseSource,
  describeEpisodePlayback,
  idleEpisodePlaybackSnapshot,
  isWaitingSeen,
} from './episode-playback-rules'
import type {
  EpisodePlaybackCore,
  EpisodePlaybackOptions,
  EpisodePlaybackSnapshot,
  EpisodePlaybackState,
} from './episode-playback-types'
import { createEpisodeSeeking } from './episode-seeking'
import type { ConnectionClass } from './episode-source'
import { createEpisodeVideoLog } from './episode-video-log'
import { createPlaybackRequest } from './playback-request'
import { createPlayerReaction } from './player-reaction'
import { createQualityControl } from './quality-control'
import { createStallWatchdog, type PlayingPlace } from './stall-watchdog'

const FINAL_REASONS = ['forbidden', 'missing_identity']

export interface EpisodeLoading {
  /** Goes on playing from the episode before, unless somebody leaves meanwhile. */
  continuePlayback?: boolean
  /** Wall-clock time of the tap on the home feed that led here. */
  homeEntryTapAt?: number
}

export type EpisodePlayback = ReturnType<typeof useEpisodePlayback>

/** Plays full episodes for a page that knows which. It keeps them going through bad networks and used-up addresses. */
export function useEpisodePlayback(options: EpisodePlaybackOptions) {
  const visibleFrameGeneration = shallowRef(0)
  // Number of the latest bind or unbind; a start timer that finds another number belongs to a
  // source that is gone.
  let bindCount = 0

  const { adapter, surface, command } = createVideoSurfaceBinding('episode-player-video', {
    onFirstVisibleFrame: (report) => log.writeBreakdown(report),
    onVisibleFrame: ({ generation }) => void (visibleFrameGeneration.value = generation),
  })
  const player = new PlayerController(adapter)
  const state: EpisodePlaybackState = {
    eligibility: createPlaybackEligibility({ host: options.host }),
    descriptorState: Object.freeze({ status: 'unrequested' }),
    player: player.getSnapshot(),
    descriptor: null,
    source: null,
    // Read from the surface each time, so that it can't lag behind a rebind.
    get surfaceId() {
      return surface.value?.surfaceId ?? null
    },
    connection: options.initialConnection ?? 'unknown',
    carriedOver: 'none',
    playbackRequested: true,
    isPageVisible: true,
    isAppVisible: isAppVisible(),
    isCovered: false,
    seekGestureActive: false,
    resumeAfterSeek: false,
    replaysFromStart: false,
    heldBack: null,
    pendingResumeSeconds: null,
    canRetry: false,
    hasRefreshedAfterFailure: false,
    isDisposed: false,
  }
  const log = createEpisodeVideoLog(() => state)
  const clock = createEpisodeClock(state)
  const snapshot = shallowRef<EpisodePlaybackSnapshot>(
    idleEpisodePlaybackSnapshot(state.eligibility, state.descriptorState, state.player),
  )
  const loading = createLoadingDelay(publish)
  /** For the page: an episode behind a list of friends is still the one that is watched, and only pauses. */
  const isVisible = (): boolean => !state.isDisposed && state.isPageVisible && state.isAppVisible
  const isSeen = (): boolean => isVisible() && !state.isCovered

  const core: EpisodePlaybackCore = {
    state,
    options,
    player,
    log,
    publish,
    isSeen,
    canPlay,
    bindSource,
    // Wrapped in a function because request is created further down, and itself needs core,
    // seeking and quality.
    synchronize: () => request.synchronize(),
    // A place still waiting to be reached comes first, as the player's own position need not be
    // there yet.
    resumePosition: () => state.pendingResumeSeconds ?? player.getSnapshot().positionSeconds,
  }
  const quality = createQualityControl(core)
  const renewal = createDescriptorRenewal(core)
  const seeking = createEpisodeSeeking(core)
  const request = createPlaybackRequest(core, { adapter, seeking, quality })
  const takePlayerSnapshot = createPlayerReaction(core, { renewal, quality })
  const watchdog = createStallWatchdog(readPlayingPlace, ({ surfaceId, positionSeconds }) =>
    rebindSurface(surfaceId, positionSeconds),
  )
  const stopListening = [
    player.subscribe(takePlayerSnapshot),
    // Fresh addresses start the video only when the request has been told before that it may be seen again.
    onAppVisibility(request.takeAppVisibility),
    onAppVisibility(renewal.takeAppVisibility),
  ]

  function publish(): void {
    if (state.isDisposed) return
    watchdog.update()
    const isWaiting = isWaitingSeen(state, isSeen())
    // Updated before isShown is read below, or the snapshot would carry the answer for the state
    // before.
    loading.update(isWaiting)
    snapshot.value = describeEpisodePlayback(state, isWaiting, loading.isShown)
    clock.tell()
  }

  // The watchdog gets a place only while the picture should be moving; null means that a
  // standstill is expected, as when paused, offline, hidden, seeking or shown by a native player.
  function readPlayingPlace(): PlayingPlace | null {
    const { player: current, surfaceId, eligibility } = state
    const isMoving = current.state === 'playing' && current.firstFrameObserved && !current.isSeeking
    if (!surfaceId || !isMoving || options.nativeEntryActive?.() || !isSeen()) return null
    if (!state.playbackRequested || eligibility.network === 'offline' || state.seekGestureActive) return null
    return { surfaceId, positionSeconds: current.positionSeconds }
  }

  function canPlay(descriptor: PlaybackDescriptor): boolean {
    return canPlayDescriptor({
      eligibility: state.eligibility,
      descriptorState: toDescriptorState(descriptor),
      expectedMediaId: descriptor.mediaId,
      expectedGeneration: descriptor.generation,
    })
  }

  function bindSource(descriptor: PlaybackDescriptor, source: PlaybackSource, positionSeconds: number): void {
    bindCount += 1
    const ownBind = bindCount
    state.source = source
    // With a start of 0 nothing is pending and the timer below plays; with 42 the place is kept
    // until the player can seek.
    state.pendingResumeSeconds = positionSeconds > 0 ? positionSeconds : null
    const { mediaId, generation: mediaGeneration, expiresAt } = descriptor
    const { url: sourceUrl, width, height } = source
    try {
      player.bind({ mediaId, mediaGeneration, sourceUrl, sourceSize: { width, height }, expiresAt })
    } catch {
      // The player said so itself, and its failure is shown already.
      return
    }
    log.writeBind(descriptor, source)
    publish()
    // The surface has to be in place first.
    setTimeout(() => {
      // Much may have changed since the bind: a newer source, a hidden or covered page, a pause by
      // the viewer. After dispose isSeen is false, so the timer does nothing then either.
      if (ownBind !== bindCount || !isSeen() || !state.playbackRequested) return
      // A start elsewhere in the video is left to the code that seeks there; playing now would
      // begin at the wrong place.
      if (state.pendingResumeSeconds !== null || (positionSeconds > 0 && state.player.isSeeking)) return
      player.play()
      publish()
    })
  }

  function markLoading({ continuePlayback = false, homeEntryTapAt }: EpisodeLoading = {}): void {
    if (state.isDisposed) return
    // Asks isVisible and not isSeen: a covered page still carries playing on, a hidden one cancels
    // it.
    state.carriedOver = continuePlayback ? (isVisible() ? 'pending' : 'cancelled') : 'none'
    state.playbackRequested = state.carriedOver !== 'cancelled'
    leaveEpisode()
    log.startActivation(homeEntryTapAt)
    // Stopped here and updated again by publish in clearSurface, so waiting for the episode before
    // doesn't count for this one.
    loading.stop()
    state.descriptorState = Object.freeze({ status: 'loading' })
    state.canRetry = false
    clearSurface()
  }

  function markUnavailable(
    reasonCode = 'playback_unavailable',
    resourceAvailability: ResourceAvailability = 'unavailable',
  ): void {
    if (state.isDisposed) return
    state.carriedOver = 'none'
    // Nothing is left to play; bindDescriptor sets this again for the next episode.
    state.playbackRequested = false
    leaveEpisode()
    log.forgetActivation()
    state.descriptorState = toDescriptorState(null, reasonCode)
    state.eligibility = Object.freeze({ ...state.eligibility, resourceAvailability })
    // A deleted work is final whatever the reason: gone with deleted gives false,
    // release_unavailable with unavailable gives true.
    state.canRetry = resourceAvailability !== 'deleted' && !FINAL_REASONS.includes(reasonCode)
    clearSurface()
  }

  // Drops what belongs to one episode only. Network, visibility and the carry-over stay, as they
  // hold for the next one too.
  function leaveEpisode(): void {
    renewal.cancel()
    state.hasRefreshedAfterFailure = false
    state.descriptor = null
    state.source = null
    resetBinding()
  }

  function resetBinding(): void {
    quality.reset()
    watchdog.reset()
    state.pendingResumeSeconds = null
    log.setStallEndReason(undefined)
  }

  function clearSurface(): void {
    log.endStall('unbind')
    // Makes a start timer that is still waiting stale, so that it can't play after the unbind.
    bindCount += 1
    player.unbind()
    publish()
  }

  /** True when the episode has a source that may play now. */
  function bindDescriptor(descriptor: PlaybackDescriptor, startSeconds = 0): boolean {
    if (state.isDisposed) return false
    // A pause from the episode before doesn't carry over; only a cancelled carry-over keeps the
    // new one from starting.
    state.playbackRequested = state.carriedOver !== 'cancelled'
    leaveEpisode()
    // An earlier markUnavailable may have left deleted here, and canPlay below reads the
    // eligibility.
    state.eligibility = Object.freeze({ ...state.eligibility, resourceAvailability: 'available' })
    state.canRetry = false
    const source = canPlay(descriptor) ? chooseSource(state, descriptor) : undefined
    if (!source) {
      state.descriptorState = toDescriptorState(null)
      // A second try is offered only where full episodes can play at all, so a browser gets none.
      state.canRetry = state.eligibility.capability === 'full-player'
      clearSurface()
      return false
    }
    state.descriptor = descriptor
    state.descriptorState = toDescriptorState(descriptor)
    bindSource(descriptor, source, startSeconds)
    // schedule takes no descriptor, so it comes after the state holds the new one; leaveEpisode
    // has cancelled the renewal before it.
    renewal.schedule()
    return true
  }

  function rebindSurface(surfaceId: string, positionSeconds: number): void {
    const { descriptor } = state
    // A report about a surface that has been replaced meanwhile must not rebind the new one.
    if (!descriptor || surfaceId !== state.surfaceId) return
    const source = chooseSource(state, descriptor)
    if (source) bindSource(descriptor, source, positionSeconds)
  }

  function setNetwork(network: PlaybackNetwork): void {
    if (state.isDisposed) return
    const wasOffline = state.eligibility.network === 'offline'
    state.eligibility = Object.freeze({ ...state.eligibility, network })
    // Losing the network pauses as the viewer would, so coming back online starts nothing by
    // itself.
    if (network === 'offline') return request.pausePlayback()
    if (wasOffline) renewal.catchUp()
    quality.reselect()
    publish()
  }

  function setConnection(connection: ConnectionClass): void {
    if (state.isDisposed) return
    state.connection = connection
    quality.reselect()
    publish()
  }

  function dispose(): void {
    if (state.isDisposed) return
    // Ended while descriptor and source are still in the state, where the log can read them;
    // leaveEpisode clears both.
    log.endStall('dispose')
    // Set before the teardown, so that a publish during it returns at once; the last snapshot is
    // written directly below.
    state.isDisposed = true
    loading.stop()
    leaveEpisode()
    for (const stop of stopListening) stop()
    player.dispose()
    // The subscription to the player has ended by now, so its final state has to be fetched.
    state.player = player.getSnapshot()
    state.descriptorState = Object.freeze({ status: 'unrequested' })
    snapshot.value = idleEpisodePlaybackSnapshot(state.eligibility, state.descriptorState, state.player)
    clock.tell()
  }

  return {
    surface,
    command,
    snapshot,
    visibleFrameGeneration,
    markLoading,
    markUnavailable,
    bindDescriptor,
    rebindSurface,
    refreshDescriptor: renewal.renew,
    togglePlayback: request.togglePlayback,
    pausePlayback: request.pausePlayback,
    setPageVisible: request.setPageVisible,
    setCovered: request.setCovered,
    isVisible,
    setNetwork,
    setConnection,
    seekStart: seeking.start,
    seekMove: seeking.move,
    seekEnd: seeking.end,
    clearSurface,
    getClockSnapshot: clock.getClockSnapshot,
    subscribeClock: clock.subscribeClock,
    dispose,
  } satisfies PlaybackClock & Record<string, unknown>
}
