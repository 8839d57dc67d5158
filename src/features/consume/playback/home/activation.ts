import type { FeedContentItem } from '../../content/feed-item'
import type { PlaybackDescriptor } from '../../content/playback-descriptor'
import type { LoadingDelay } from '../loading-delay'
import {
  canBindDescriptor,
  createPlaybackEligibility,
  isDescriptorExpired,
  playbackUnavailableMessage,
  toDescriptorState,
  type ResourceAvailability,
} from '../playback-eligibility'
import { pickPlaybackSource } from '../playback-source'
import type { HomePlaybackCore, Recovery, ResumeProgress } from './home-playback-types'
import type { ResourceWindow } from './resource-window'

interface ActivationParts {
  resourceWindow: ResourceWindow
  loading: LoadingDelay
}

/** Puts an entry on stage: finds out whether it can play, and binds its video. */
export function createActivation(core: HomePlaybackCore, { resourceWindow, loading }: ActivationParts) {
  const { state, options, player } = core

  function activateAt(
    index: number,
    isRequested: boolean,
    progress: ResumeProgress | null = null,
    recovery: Recovery | null = null,
  ): void {
    if (state.isDisposed) return
    state.activeIndex = Math.min(Math.max(0, index), Math.max(0, state.items.length - 1))
    state.activationGeneration += 1
    const generation = state.activationGeneration
    const target = state.items[state.activeIndex]
    if ((target?.feedItemId ?? null) !== state.activeFeedItemId) core.refresh.forgetSource()
    clearStage(isRequested, progress)
    state.activeFeedItemId = target?.feedItemId ?? null
    if (target) resourceWindow.noteActivation(target.feedItemId)
    if (state.isVisible) resourceWindow.syncWindow(state.activeIndex, state.items)

    const item = state.isVisible && target?.itemType === 'content' ? target : undefined
    judge(item ? availabilityOf(item) : 'unavailable')
    if (!item) return core.publish()
    if (recovery?.kind === 'descriptor' && state.eligibility.resourceAvailability === 'available') {
      state.pendingRecovery = recovery
      if (!core.recovery.attempt()) core.publish()
      return
    }
    start(item, generation)
  }

  function clearStage(isRequested: boolean, progress: ResumeProgress | null): void {
    state.playbackRequested = isRequested
    core.recovery.clear()
    state.resumeProgress = progress
    state.pendingSeekSeconds = progress?.positionSeconds ?? null
    if (!progress) loading.stop()
    state.seekGestureActive = false
    state.resumeAfterSeek = false
    state.descriptorState = Object.freeze({ status: 'unrequested' })
    core.unbindPlayer()
    state.canRetry = false
    state.message = null
  }

  function judge(resourceAvailability: ResourceAvailability): void {
    state.eligibility = createPlaybackEligibility({ host: options.host, network: state.network, resourceAvailability })
  }

  function start(item: FeedContentItem, generation: number): void {
    const isPreviewThere = item.previewAvailability === 'available'
    const descriptor = descriptorOf(item)
    state.descriptorState = toDescriptorState(descriptor, isPreviewThere ? 'descriptor_missing' : 'preview_unavailable')
    const preview = item.previewPlayback
    const isPreviewExpired = preview !== null && isDescriptorExpired(preview, core.clockFor(preview))
    const isOffline = state.network === 'offline'
    const isAvailable = state.eligibility.resourceAvailability === 'available'
    // Nothing is wrong with the entry: it plays when the network returns.
    if (isOffline && isAvailable && (descriptor || isPreviewExpired)) return core.publish()

    state.message = playbackUnavailableMessage(state.eligibility, state.descriptorState)
    if (!descriptor) {
      if (isPreviewExpired && !isOffline && isAvailable) return core.refresh.refreshActive('automatic')
      state.canRetry = isAvailable
      return core.publish()
    }
    if (isOffline || !isAvailable) return core.publish()
    const clockMs = core.clockFor(descriptor)
    if (isDescriptorExpired(descriptor, clockMs)) core.refresh.refreshActive('automatic')
    else bind(item, descriptor, generation, clockMs)
  }

  function descriptorOf(item: FeedContentItem): PlaybackDescriptor | null {
    if (options.resolveDescriptor) return options.resolveDescriptor(item)
    return core.refresh.descriptors.get(item.feedItemId) ?? item.previewPlayback
  }

  function bind(
    item: FeedContentItem,
    descriptor: PlaybackDescriptor,
    activationGeneration: number,
    clockMs = core.clockFor(descriptor),
  ): void {
    if (state.network === 'offline') return core.publish()
    const { eligibility } = state
    const { mediaId, generation: mediaGeneration, expiresAt } = descriptor
    const descriptorState = toDescriptorState(descriptor)
    const question = { eligibility, descriptorState, expectedMediaId: mediaId, expectedGeneration: mediaGeneration }
    const source = pickPlaybackSource(descriptor)
    if (!source || !canBindDescriptor({ ...question, nowMs: clockMs })) {
      state.canRetry = false
      state.message = playbackUnavailableMessage(eligibility, state.descriptorState)
      return core.publish()
    }
    if (options.resolveDescriptor) core.refresh.descriptors.set(item.feedItemId, descriptor)
    state.activeQuality = source.quality
    state.descriptorState = descriptorState
    state.message = playbackUnavailableMessage(eligibility, descriptorState)
    const seeksFirst = state.pendingSeekSeconds !== null
    const { url: sourceUrl, width, height } = source
    try {
      player.bind({ mediaId, mediaGeneration, sourceUrl, sourceSize: { width, height }, expiresAt })
    } catch {
      // The player said so itself, and its failure is shown already.
      return
    }
    state.player = player.getSnapshot()
    core.publish()
    const { generation } = state.player
    const isWanted = (): boolean =>
      !state.isDisposed &&
      state.isVisible &&
      state.playbackRequested &&
      !seeksFirst &&
      !state.seekGestureActive &&
      state.activationGeneration === activationGeneration &&
      state.activeFeedItemId === item.feedItemId &&
      player.getSnapshot().generation === generation
    const afterSurfaceMounted = options.afterSurfaceMounted ?? queueMicrotask
    afterSurfaceMounted(() => {
      if (isWanted()) player.play()
    })
  }

  return { activateAt, bind }
}

function availabilityOf({ publicContentCard, previewAvailability }: FeedContentItem): ResourceAvailability {
  return publicContentCard.availability === 'deleted' ? 'deleted' : previewAvailability
}
