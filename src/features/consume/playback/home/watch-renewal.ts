/*
 * Replaces the descriptor of a playing home preview with one that ends later, before its time is
 * up. Each sync decides from the shared state whether a renewal is due and arms or cancels one
 * timer. When that fires, renew asks for a new descriptor and then adopts it, tries again later or
 * stops the playback. The current renewal object serves as a token: an answer with a descriptor
 * counts only while that object is still in place.
 */
import { serverNowMs } from '@/platform/clock'
import type { FeedContentItem } from '../../content/feed-item'
import { RENEWAL_LEAD_MS, type PlaybackDescriptor } from '../../content/playback-descriptor'
import { isSameContentItem } from '../../content/feed-item-identity'
import { isDescriptorExpired, toDescriptorState } from '../playback-eligibility'
import { pickPlaybackSource } from '../playback-source'
import type { TimerHandle } from '../playback-timers'
import { activeContentItem } from './home-playback-rules'
import type { HomePlaybackCore } from './home-playback-types'

const SHORTEST_DELAY_MS = 1000
const RETRY_DELAY_MS = 15_000

interface Renewal {
  readonly descriptor: PlaybackDescriptor
  /**
   * Undefined while a request is under way. The renewal itself stays, which keeps sync from
   * starting a second one for the same descriptor.
   */
  timer: TimerHandle | undefined
}

/**
 * A preview with a watch grant may be watched only for a time. While it plays, its grant is renewed a minute before the
 * end. Gives the check that belongs to every change.
 */
export function createWatchRenewal(core: HomePlaybackCore): () => void {
  const { state, options, timers } = core
  let renewal: Renewal | undefined

  /** The descriptor to renew, when the preview plays and anybody could renew it. */
  function dueDescriptor(): PlaybackDescriptor | undefined {
    const { isDisposed, isVisible, playbackRequested, seekGestureActive, network, player, descriptorState } = state
    if (isDisposed || !isVisible || !playbackRequested || seekGestureActive || network === 'offline') return undefined
    if (player.state !== 'playing' || !options.renewWatchDescriptor) return undefined
    if (descriptorState.status !== 'available') return undefined
    const { descriptor } = descriptorState
    const isRenewable = descriptor.purpose === 'home_preview' && descriptor.watchGrant !== undefined
    // An unreadable end gives NaN, from which no delay could be worked out.
    return isRenewable && !Number.isNaN(Date.parse(descriptor.expiresAt)) ? descriptor : undefined
  }

  function sync(): void {
    const descriptor = dueDescriptor()
    // The same descriptor object keeps its timer. Without this, any change of state would start
    // the wait anew and cut short the pause between retries.
    if (descriptor && renewal?.descriptor === descriptor) return
    if (renewal?.timer !== undefined) timers.cancelScheduled(renewal.timer)
    renewal = undefined
    if (!descriptor) return
    renewal = { descriptor, timer: undefined }
    // With 90 seconds left the timer waits 30; with 20 left the difference is negative, and the
    // shortest delay applies.
    arm(renewal, Math.max(SHORTEST_DELAY_MS, Date.parse(descriptor.expiresAt) - serverNowMs() - RENEWAL_LEAD_MS))
  }

  function arm(target: Renewal, delayMs: number): void {
    target.timer = timers.schedule(() => {
      target.timer = undefined
      void renew(target)
    }, delayMs)
  }

  async function renew(target: Renewal): Promise<void> {
    const item = activeContentItem(state)
    if (renewal !== target || !item || !options.renewWatchDescriptor) return
    const isSameItem = (): boolean => {
      const active = activeContentItem(state)
      return !state.isDisposed && active?.feedItemId === item.feedItemId && isSameContentItem(active, item)
    }
    // A rejected request is treated like an empty answer and leads to a retry.
    const answer = await options.renewWatchDescriptor(item).catch(() => null)
    if (!isSameItem()) return
    // Stands before the check of the renewal, so a refusal counts even if a pause has ended the
    // renewal meanwhile, as long as the same item is active. A new descriptor is dropped in that
    // case.
    if (answer === 'access-denied') return stopWatching(item)
    if (renewal !== target) return
    if (!answer || !isBetter(answer, target.descriptor)) return arm(target, RETRY_DELAY_MS)
    adopt(item, answer)
  }

  function stopWatching({ feedItemId }: FeedContentItem): void {
    core.refresh.descriptors.delete(feedItemId)
    core.status.tell(toDescriptorState(null, 'watch_preview_access_denied'), '当前短剧无法观看')
    core.activation.clearStage(false)
    core.publish()
  }

  /** The player moves to the new address and goes on where it was. */
  function adopt(item: FeedContentItem, descriptor: PlaybackDescriptor): void {
    // The place must be kept before bind moves the player to the new address.
    core.place.keep()
    core.refresh.descriptors.set(item.feedItemId, descriptor)
    core.activation.bind(item, descriptor)
  }

  return sync
}

/**
 * Accepts only a new token for the very same video with a strictly later end. An equal or
 * unreadable end fails the comparison, as NaN is never greater. Without these checks a useless
 * answer would interrupt the playback for nothing.
 */
function isBetter(answer: PlaybackDescriptor, old: PlaybackDescriptor): boolean {
  if (!answer.watchGrant || answer.watchGrant.token === old.watchGrant?.token) return false
  const isSameVideo =
    answer.episodeId === old.episodeId && answer.mediaId === old.mediaId && answer.generation === old.generation
  const isLater = Date.parse(answer.expiresAt) > Date.parse(old.expiresAt)
  return isSameVideo && isLater && pickPlaybackSource(answer) !== undefined && !isDescriptorExpired(answer)
}
