/*
 * Moves the stage to one entry of the home list and settles what happens there: bind its video,
 * refresh its address, wait for the network or tell why it can't play. `activateAt` first clears
 * what the previous entry left, then passes a visible content entry to `start`, which goes on to
 * `bind` when the descriptor is good. They share one mutable state, and the generation raised at
 * each clearing lets delayed work notice that its stage is gone.
 */
import type { FeedContentItem } from '../../content/feed-item'
import type { PlaybackDescriptor } from '../../content/playback-descriptor'
import type { LoadingDelay } from '../loading-delay'
import {
  canBindDescriptor,
  isDescriptorExpired,
  playbackUnavailableMessage,
  toDescriptorState,
  type ResourceAvailability,
} from '../playback-eligibility'
import { pickPlaybackSource } from '../playback-source'
import { UNREQUESTED, type Recovery, type ResumeProgress, type StateOf } from './home-playback-state'
import type { Activation, HomePlaybackCore } from './home-playback-types'
import type { ResourceWindow } from './resource-window'

interface ActivationParts {
  resourceWindow: ResourceWindow
  loading: LoadingDelay
}

/** Puts an entry on stage: finds out whether it can play, and binds its video. */
export function createActivation(
  core: HomePlaybackCore,
  state: StateOf<'activation'>,
  { resourceWindow, loading }: ActivationParts,
): Activation {
  const { options, player, status, place } = core

  function activateAt(
    index: number,
    isRequested: boolean,
    progress: ResumeProgress | null = null,
    recovery: Recovery | null = null,
  ): void {
    if (state.isDisposed) return
    // Keeps the index inside the list: with three items, 7 becomes 2 and -1 becomes 0. An empty
    // list gives 0 as well, and then there is no target.
    state.activeIndex = Math.min(Math.max(0, index), Math.max(0, state.items.length - 1))
    const target = state.items[state.activeIndex]
    // Has to compare before `activeFeedItemId` is overwritten below. Activating the same entry
    // again doesn't forget the source.
    if ((target?.feedItemId ?? null) !== state.activeFeedItemId) core.refresh.forgetSource()
    status.tell(UNREQUESTED)
    clearStage(isRequested, progress)
    state.activeFeedItemId = target?.feedItemId ?? null
    if (target) resourceWindow.noteActivation(target.feedItemId)
    if (state.isVisible) resourceWindow.syncWindow(state.activeIndex, state.items)

    const item = state.isVisible && target?.itemType === 'content' ? target : undefined
    state.resourceAvailability = item ? availabilityOf(item) : 'unavailable'
    if (!item) return core.publish()
    if (recovery?.kind === 'descriptor' && state.resourceAvailability === 'available') {
      // `clearStage` has just cleared the recovery, so it must be handed over again after that
      // call.
      core.recovery.wait(recovery)
      if (!core.recovery.attempt()) core.publish()
      return
    }
    start(item)
  }

  function clearStage(isRequested: boolean, progress: ResumeProgress | null = null): void {
    // Raising the generation makes a play callback from an earlier bind fail its check in
    // `isWanted`.
    state.activationGeneration += 1
    state.playbackRequested = isRequested
    core.recovery.clear()
    core.gesture.drop()
    // With progress the place is kept and the loading delay runs on, so a rebind of the same video
    // doesn't restart the wait.
    if (progress) place.resumeAt(progress)
    else {
      place.forget()
      loading.stop()
    }
    core.unbindPlayer()
  }

  function start(item: FeedContentItem): void {
    const descriptor = descriptorOf(item)
    const preview = item.previewPlayback
    // Looks at the item's own preview, not at `descriptor`: a resolver may give null while the
    // preview has expired, and that still leads to a refresh instead of a message.
    const isPreviewExpired = preview !== null && isDescriptorExpired(preview)
    const isAvailable = state.resourceAvailability === 'available'
    const isOffline = state.network === 'offline'
    const reasonCode = item.previewAvailability === 'available' ? 'descriptor_missing' : 'preview_unavailable'
    const descriptorState = toDescriptorState(descriptor, reasonCode)
    if (isAvailable && (descriptor || isPreviewExpired)) {
      status.tell(descriptorState)
      // Nothing is wrong with the entry: it plays when the network returns.
      if (isOffline) return core.publish()
      const isGood = descriptor !== null && !isDescriptorExpired(descriptor)
      return isGood ? bind(item, descriptor) : core.refresh.refreshActive('automatic')
    }
    const message = playbackUnavailableMessage(core.eligibility(), descriptorState)
    // A retry is offered only where the entry itself is available. For a deleted or unavailable
    // one the message stands alone.
    if (isAvailable) status.offerRetry(descriptorState, message)
    else status.tell(descriptorState, message)
    core.publish()
  }

  // A resolver has the last word, even with null. Otherwise a refreshed descriptor goes before the
  // one that came with the item, which may have expired.
  function descriptorOf(item: FeedContentItem): PlaybackDescriptor | null {
    if (options.resolveDescriptor) return options.resolveDescriptor(item)
    return core.refresh.descriptors.get(item.feedItemId) ?? item.previewPlayback
  }

  function bind(item: FeedContentItem, descriptor: PlaybackDescriptor): void {
    if (state.network === 'offline') return core.publish()
    const eligibility = core.eligibility()
    const { mediaId, generation: mediaGeneration, expiresAt } = descriptor
    const descriptorState = toDescriptorState(descriptor)
    const question = { eligibility, descriptorState, expectedMediaId: mediaId, expectedGeneration: mediaGeneration }
    const source = pickPlaybackSource(descriptor)
    if (!source || !canBindDescriptor(question)) {
      status.tell(state.descriptorState, playbackUnavailableMessage(eligibility, state.descriptorState))
      return core.publish()
    }
    if (options.resolveDescriptor) core.refresh.descriptors.set(item.feedItemId, descriptor)
    status.tell(descriptorState)
    // Read before binding and kept for the callback: when a seek is pending here, the callback
    // doesn't start the video.
    const seeksFirst = state.pendingSeekSeconds !== null
    const { activationGeneration } = state
    const { url: sourceUrl, width, height, quality } = source
    try {
      core.bindPlayer({ mediaId, mediaGeneration, sourceUrl, sourceSize: { width, height }, expiresAt }, quality)
    } catch {
      // The player said so itself, and its failure is shown already.
      return
    }
    // Must be read after binding, because the callback compares it to recognise this very bind.
    const { generation } = player.getSnapshot()
    core.publish()
    // Asked once the surface is mounted, since a swipe, a pause or a gesture may come in between.
    // The activation generation catches a cleared stage, and the player's generation catches
    // another bind on the same stage.
    const isWanted = (): boolean =>
      !state.isDisposed &&
      state.playbackRequested &&
      !seeksFirst &&
      !state.seekGestureActive &&
      state.activationGeneration === activationGeneration &&
      player.getSnapshot().generation === generation
    const afterSurfaceMounted = options.afterSurfaceMounted ?? queueMicrotask
    afterSurfaceMounted(() => {
      if (isWanted()) player.play()
    })
  }

  return {
    activateAt,
    bind,
    clearStage,
    setRequested: (isRequested) => void (state.playbackRequested = isRequested),
  }
}

/**
 * A deleted card outranks whatever the preview says about itself.
 */
function availabilityOf({ publicContentCard, previewAvailability }: FeedContentItem): ResourceAvailability {
  return publicContentCard.availability === 'deleted' ? 'deleted' : previewAvailability
}
