/*
 * Answers questions about the shared state without changing it: which entry is in play, what a
 * failure code means, and whether the viewer may seek, tap or has to wait. The parts of home
 * playback ask here, so that they judge the same situation alike. The results hold only for the
 * moment of asking and must be fetched anew after an await.
 */
import { SEEKABLE_STATES } from '@/components/consume/player-states'
import type { PlayerSnapshot } from '@/components/consume/player-types'
import type { FeedContentItem } from '../../content/feed-item'
import { isSameContentItem } from '../../content/feed-item-identity'
import type { HomePlaybackState } from './home-playback-state'

const NETWORK_FAILURES = ['video_error_network', 'video_error_2', 'video_error_html5_media_2']
const REFUSALS = ['http_403', 'auth_expired']

/**
 * Codes must match exactly; a player without a failure code matches neither list.
 */
export const isNetworkFailure = ({ failureCode }: PlayerSnapshot): boolean =>
  NETWORK_FAILURES.includes(failureCode ?? '')
/** The address is used up; a fresh one may play. */
export const isRefusedAddress = ({ failureCode }: PlayerSnapshot): boolean => REFUSALS.includes(failureCode ?? '')

/** The entry in play when it is a work, not an ad. */
export function activeContentItem({ items, activeIndex }: HomePlaybackState): FeedContentItem | undefined {
  const item = items[activeIndex]
  return item?.itemType === 'content' ? item : undefined
}

/** Whether the entry that an answer belongs to is still the one in play. */
export function isStillActive(state: HomePlaybackState, item: FeedContentItem): boolean {
  // The id alone isn't enough: a new version of the video may come under the same feedItemId, and
  // an answer for the old one must not count.
  return state.activeFeedItemId === item.feedItemId && isSameContentItem(item, activeContentItem(state))
}

/** Offline, with nothing else in the way: playback goes on by itself when the network returns. */
export function isOfflineResumable(state: HomePlaybackState): boolean {
  const { isVisible, network, activeFeedItemId, resourceAvailability, message } = state
  return (
    isVisible && network === 'offline' && activeFeedItemId !== null && resourceAvailability === 'available' && !message
  )
}

export function canToggleWhileWaiting(state: HomePlaybackState): boolean {
  const { isVisible, message, player, pendingRecovery, descriptorState } = state
  // Only an idle or failed player is meant here; one that can be controlled is played or paused
  // directly. A message means that playback won't go on by itself, so a tap would have no effect.
  if (!isVisible || message || !['idle', 'failed'].includes(player.state)) return false
  return pendingRecovery !== null || descriptorState.status === 'refreshing' || isOfflineResumable(state)
}

export function canSeekNow(state: HomePlaybackState, player: PlayerSnapshot): boolean {
  const { isVisible, activeFeedItemId, resumeProgress, pendingSeekSeconds } = state
  if (!isVisible || !activeFeedItemId || !SEEKABLE_STATES.includes(player.state)) return false
  // With a place to return to, seeking must wait until that jump is made and finished, or the two
  // would compete.
  return !resumeProgress || (pendingSeekSeconds === null && !player.isSeeking)
}

export function isWaitingForPicture(state: HomePlaybackState): boolean {
  const { isDisposed, isVisible, seekGestureActive, playbackRequested, player } = state
  if (isDisposed || !isVisible || seekGestureActive || !playbackRequested) return false
  // Asked before the player's state, since a refresh unbinds the player and an idle one would look
  // as if nothing were awaited.
  if (state.descriptorState.status === 'refreshing' || state.pendingRecovery) return true
  // Also counts after the first picture: a video that stalls at second 30 makes the viewer wait
  // again.
  if (player.state === 'buffering') return true
  if (state.resumeProgress && player.state === 'idle' && !state.message) return true
  if (isOfflineResumable(state) && ['idle', 'failed'].includes(player.state)) return true
  // Even `playing` is waiting until the first picture is out; from then on it isn't.
  return !player.firstFrameObserved && ['preparing', 'ready', 'playing'].includes(player.state)
}
