import { createListeners } from '@/lib/listeners'
import type { MemoryModule, NetworkModule, NetworkType } from '@/platform/shell'

/** A phone's networks and memory, as the test says. Going offline in the browser counts too. */
export interface PosedSurroundings {
  network: NetworkModule
  memory: MemoryModule
  setNetwork(type: NetworkType): void
  warnOfMemory(): void
}

export function poseSurroundings(): PosedSurroundings {
  const networkListeners = createListeners<[type: NetworkType]>()
  const memoryListeners = createListeners()
  let chosen: NetworkType = 'wifi'
  const type = (): NetworkType => (navigator.onLine ? chosen : 'none')
  const tell = (): void => networkListeners.tell(type())

  window.addEventListener('online', tell)
  window.addEventListener('offline', tell)
  return {
    network: { type: async () => type(), onChange: networkListeners.add },
    memory: { onWarning: memoryListeners.add },
    setNetwork(next) {
      chosen = next
      tell()
    },
    warnOfMemory: memoryListeners.tell,
  }
}
