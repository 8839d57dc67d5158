import { watch } from 'vue'
import type { PlayerPageCore } from './player-page-core'

/** Loads an episode again when the network is back before anything of it was seen, unless the viewer has stopped it. */
export function useNetworkReturn({ memory, playback, reload }: PlayerPageCore): void {
  /** The load that nobody waits for any more. */
  let settledLoad = 0

  watch(
    playback.snapshot,
    ({ eligibility, descriptorState, player, playbackRequested, canRetry }, before) => {
      const isOffline = eligibility.network === 'offline'
      const wasOffline = before.eligibility.network === 'offline'
      const isUnavailable = descriptorState.status === 'unavailable'
      // The loss of the network stops it, too.
      const isStopped = !playbackRequested && !isUnavailable && !isOffline && !wasOffline
      if (player.firstFrameObserved || isStopped) settledLoad = memory.generation
      const mayLoad = isUnavailable ? canRetry : descriptorState.status !== 'unrequested'
      if (wasOffline && !isOffline && mayLoad && settledLoad !== memory.generation) reload()
    },
    { flush: 'sync' },
  )
}
