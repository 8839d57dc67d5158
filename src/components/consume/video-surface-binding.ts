/*
 * Keeps the surface to show and the latest command in two shallow refs, which a component can
 * watch. The adapter writes the first through renderSurface, and the command sender made for a
 * surface writes numbered commands to the second.
 */
import { shallowRef, type ShallowRef } from 'vue'
import type { PlayerAdapter } from './player-types'
import { numberCommand, surfaceCommandSender, type NumberedSurfaceCommand } from './surface-commands'
import { createVideoPlayerAdapter, type VideoPlayerAdapterOptions } from './video-player-adapter'
import type { VideoSurface } from './video-surface'

type Reports = Pick<VideoPlayerAdapterOptions, 'onFirstVisibleFrame' | 'onVisibleFrame'>

export interface VideoSurfaceBinding {
  adapter: PlayerAdapter
  /** What a component shows, and the latest command that it passes on. */
  surface: ShallowRef<VideoSurface | null>
  command: ShallowRef<NumberedSurfaceCommand | null>
}

/** An adapter whose surfaces and commands a component can bind. */
export function createVideoSurfaceBinding(surfaceIdPrefix: string, reports: Reports = {}): VideoSurfaceBinding {
  const surface = shallowRef<VideoSurface | null>(null)
  const command = shallowRef<NumberedSurfaceCommand | null>(null)
  // Counts on across surfaces without a reset, so a newer command has a higher number even after a
  // new binding.
  let sequence = 0
  const adapter = createVideoPlayerAdapter({
    ...reports,
    surfaceIdPrefix,
    renderSurface(next) {
      surface.value = next
      // Only an unbind or dispose clears the command. When one surface replaces another, the last
      // command stays until the next one.
      if (!next) command.value = null
    },
    createContext: (surfaceId) =>
      surfaceCommandSender(surfaceId, (next) => {
        sequence += 1
        command.value = numberCommand(next, sequence, command.value)
      }),
  })
  return { adapter, surface, command }
}
