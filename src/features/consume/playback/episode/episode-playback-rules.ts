import { SEEKABLE_STATES } from '@/components/consume/player-states'
import type { PlayerSnapshot } from '@/components/consume/player-types'
import type { PlaybackDescriptor, PlaybackSource } from '../../content/playback-descriptor'
import { eligibilityMessage, type DescriptorState, type PlaybackEligibility } from '../playback-eligibility'
import type { EpisodePlaybackSnapshot, EpisodePlaybackState } from './episode-playback-types'
import { selectEpisodeSource } from './episode-source'

/** Reasons that say nothing against the episode: neither the server nor the video's address could be reached. */
export const LOST_CONNECTION: readonly string[] = ['network_error', 'timeout', 'video_error_html5_media_2']

export const canSeekEpisode = ({ state }: PlayerSnapshot): boolean => SEEKABLE_STATES.includes(state)

/** What the network allows now, in the quality that plays already where it can. */
export const chooseSource = (
  { eligibility, connection, source }: EpisodePlaybackState,
  descriptor: PlaybackDescriptor,
): PlaybackSource | undefined =>
  selectEpisodeSource(descriptor, { network: eligibility.network, connection, preferredQuality: source?.quality })

const posterOf = (state: DescriptorState): string | null =>
  state.status === 'available' ? state.descriptor.posterUrl : null

/** What a screen shows before there is an episode, and after the player has ended for good. */
export function idleEpisodePlaybackSnapshot(
  eligibility: PlaybackEligibility,
  descriptorState: DescriptorState,
  player: PlayerSnapshot,
): EpisodePlaybackSnapshot {
  const isRefreshing = descriptorState.status === 'refreshing' && !player.firstFrameObserved
  return Object.freeze({
    autoplay: true,
    playbackRequested: true,
    eligibility,
    descriptorState,
    player,
    message: eligibilityMessage(eligibility, descriptorState),
    canRetry: descriptorState.status === 'unavailable',
    canSeek: canSeekEpisode(player),
    showLoading: descriptorState.status === 'loading' || isRefreshing || player.state === 'preparing',
    showLoadingFeedback: false,
    posterUrl: posterOf(descriptorState),
    seekGestureActive: false,
  })
}

export function describeEpisodePlayback(
  state: EpisodePlaybackState,
  isWaitingSeen: boolean,
  showLoadingFeedback: boolean,
): EpisodePlaybackSnapshot {
  const { player, descriptorState } = state
  return Object.freeze({
    autoplay: state.carriedOver !== 'cancelled',
    playbackRequested: state.playbackRequested,
    eligibility: state.eligibility,
    descriptorState,
    player,
    message: isWaitingSeen ? null : messageOf(state),
    canRetry: state.canRetry,
    canSeek: canSeekEpisode(player),
    showLoading: isWaitingForEpisode(state),
    showLoadingFeedback,
    posterUrl: posterOf(descriptorState),
    seekGestureActive: state.seekGestureActive,
  })
}

/** A weak network is nothing to tell: the player steps down by itself. */
function messageOf({ eligibility, descriptorState }: EpisodePlaybackState): string | null {
  const reasonCode = descriptorState.status === 'unavailable' ? descriptorState.reasonCode : ''
  if (reasonCode === 'forbidden') return '当前剧集无法观看'
  const network = eligibility.network === 'weak' ? 'online' : eligibility.network
  const isConnectionLost = LOST_CONNECTION.includes(reasonCode)
  // Then nobody has said yet that the episode can't be played.
  if (isConnectionLost || ['loading', 'refreshing'].includes(descriptorState.status)) {
    const message = eligibilityMessage({ ...eligibility, network, resourceAvailability: 'available' })
    return message ?? (isConnectionLost ? '网络不太稳定，请重试' : null)
  }
  return eligibilityMessage({ ...eligibility, network }, descriptorState)
}

function isWaitingForEpisode({ descriptorState, player, playbackRequested }: EpisodePlaybackState): boolean {
  if (descriptorState.status === 'loading') return true
  const isWithoutPicture = !player.firstFrameObserved || player.state === 'failed'
  if (descriptorState.status === 'refreshing' && isWithoutPicture) return true
  if (!playbackRequested) return false
  if (['preparing', 'buffering'].includes(player.state)) return true
  return ['ready', 'playing'].includes(player.state) && !player.firstFrameObserved
}

/** Whether the viewer waits for a video that they want to see now. */
export function isWaitingSeen(state: EpisodePlaybackState, isVisible: boolean): boolean {
  const { eligibility, playbackRequested, seekGestureActive, player } = state
  const isWaiting = isWaitingForEpisode(state) || player.isSeeking
  const isWanted = playbackRequested && isVisible && !seekGestureActive
  return isWaiting && isWanted && eligibility.network !== 'offline' && eligibility.capability === 'full-player'
}
