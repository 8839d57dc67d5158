import { CONTROLLABLE_STATES, isTapAwaited } from '@/components/consume/player-states'
import type { PlayerScreenProps } from './player-screen-types'

const STOPPED_STATES = ['ready', 'paused', 'ended']

/** The native player that shows exactly what the surface asks for. */
export function entryVideoOf({ episodeEntry: entry, surface }: Pick<PlayerScreenProps, 'episodeEntry' | 'surface'>) {
  if (!entry || !surface) return null
  const isSame =
    entry.sourceUrl === surface.sourceUrl &&
    entry.mediaId === surface.mediaId &&
    entry.generation === surface.mediaGeneration
  return isSame ? entry : null
}

/** The viewer has seen the video, or was meant to. */
export const hasVideoStarted = ({ playback }: PlayerScreenProps): boolean =>
  playback !== null && (playback.autoplay || playback.player.firstFrameObserved)

/** The large button on a video that somebody has stopped. A video that only takes its time shows none. */
export function isPausedPlayVisible({ playback }: PlayerScreenProps): boolean {
  if (!playback) return false
  const { player, showLoading, message, seekGestureActive, playbackRequested, descriptorState } = playback
  if (showLoading || message || seekGestureActive || player.isSeeking) return false
  if (player.firstFrameObserved || isTapAwaited(player)) return STOPPED_STATES.includes(player.state)
  return !playbackRequested && descriptorState.status === 'available' && CONTROLLABLE_STATES.includes(player.state)
}

export interface EpisodeLabel {
  /** Counted from 1. */
  episode: number
  isPending: boolean
  total: number
  /** Where the phone's maker has words of its own, nothing is said of the price. */
  isCollection: boolean
}

export function episodeTriggerLabel({ episode, isPending, total, isCollection }: EpisodeLabel): string {
  if (isPending) return '选集 · 加载中'
  if (total <= 0) return '选集 · 暂无可选剧集'
  return `选集 · 第${episode}/${total}集${isCollection ? '' : ' · 免费观看'}`
}
