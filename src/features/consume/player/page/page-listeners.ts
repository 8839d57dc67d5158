import { onMemoryWarning, onNetworkChange, readNetworkType } from '@/platform/network'
import type { EpisodeNeighbours } from './episode-neighbours'

/** Tells the player of the phone's network and memory. Gives the call that ends it. */
export function followPhone(neighbours: EpisodeNeighbours): () => void {
  /** An event is newer than the first answer, which then no longer counts. */
  let isAnswerWanted = true
  const removers = [
    onMemoryWarning(neighbours.takeMemoryWarning),
    onNetworkChange((state) => {
      isAnswerWanted = false
      neighbours.takeNetwork(state)
    }),
  ]
  void readNetworkType().then((type) => {
    if (isAnswerWanted) neighbours.takeNetwork({ isConnected: type !== 'none', type })
  })
  return () => {
    isAnswerWanted = false
    removers.forEach((remove) => remove?.())
  }
}
