import { createListeners } from '@/lib/listeners'
import type { PlaybackClock, PlaybackClockSnapshot } from '../playback-clock'
import type { EpisodePlaybackState } from './episode-playback-types'

interface EpisodeClock extends PlaybackClock {
  /** Calls every listener with the present moment. */
  tell(): void
}

/** Where the episode stands, for everything that runs in step with it. */
export function createEpisodeClock(state: EpisodePlaybackState): EpisodeClock {
  const listeners = createListeners<[snapshot: PlaybackClockSnapshot]>()

  function getClockSnapshot(): PlaybackClockSnapshot {
    const { player, seekGestureActive } = state
    return {
      positionMs: Math.max(0, Math.round(player.positionSeconds * 1000)),
      advancing: player.state === 'playing' && !seekGestureActive && !player.isSeeking,
      seekGestureActive,
    }
  }

  return {
    getClockSnapshot,
    subscribeClock: listeners.add,
    tell: () => listeners.tell(getClockSnapshot()),
  }
}
