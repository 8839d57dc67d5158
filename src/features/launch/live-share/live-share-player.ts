import { shallowRef } from 'vue'
import { PlayerController } from '@/components/consume/player-controller'
import { createVideoSurfaceBinding } from '@/components/consume/video-surface-binding'

/** Plays the one stream of a premiere. Each binding is a new version of it, so that a late report can't reach the next. */
export function createLiveSharePlayer(premiereId: () => string, streamUrl: () => string) {
  const { adapter, surface, command } = createVideoSurfaceBinding('premiere-live-share')
  const player = new PlayerController(adapter)
  const snapshot = shallowRef(player.getSnapshot())
  player.subscribe((next) => void (snapshot.value = next))
  let boundKey: string | null = null
  let mediaGeneration = 0

  return {
    surface,
    command,
    snapshot,
    isBoundTo: (streamKey: string): boolean => surface.value !== null && boundKey === streamKey,
    start(streamKey: string): void {
      boundKey = streamKey
      mediaGeneration += 1
      try {
        const sourceOptions = { isGrowing: true }
        player.bind({ mediaId: premiereId(), mediaGeneration, sourceUrl: streamUrl(), sourceOptions })
        player.play()
      } catch {
        // The player tells so itself, and the page offers to try again.
      }
    },
    stop(): void {
      boundKey = null
      player.unbind()
    },
    play: () => player.play(),
    pause: () => player.pause(),
    dispose: () => player.dispose(),
  }
}
