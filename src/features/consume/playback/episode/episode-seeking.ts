import { canSeekEpisode } from './episode-playback-rules'
import type { EpisodePlaybackCore } from './episode-playback-types'

export type EpisodeSeeking = ReturnType<typeof createEpisodeSeeking>

/** A finger on the progress bar: the video waits, and goes on where the finger lifts. */
export function createEpisodeSeeking(core: EpisodePlaybackCore) {
  const { state, player } = core

  return {
    start(): void {
      if (state.seekGestureActive || !canSeekEpisode(state.player)) return
      state.seekGestureActive = true
      state.resumeAfterSeek = state.playbackRequested && ['playing', 'buffering'].includes(state.player.state)
      if (state.resumeAfterSeek) player.pause()
      core.publish()
    },
    move(positionSeconds: number): void {
      if (state.seekGestureActive) player.seek(positionSeconds)
    },
    end(positionSeconds: number): void {
      if (!state.seekGestureActive) return
      const resumes = state.resumeAfterSeek && core.isSeen()
      state.seekGestureActive = false
      state.resumeAfterSeek = false
      state.replaysFromStart = false
      player.seek(positionSeconds, resumes)
      core.publish()
    },
    /** The finger is still there, but nobody watches. */
    abandon(): void {
      state.seekGestureActive = false
      state.resumeAfterSeek = false
    },
  }
}
