import type { MemoryModule, NetworkModule, NetworkType } from '@/platform/shell'

/** A phone's networks and memory, as the test says. Going offline in the browser counts too. */
export interface PosedSurroundings {
  network: NetworkModule
  memory: MemoryModule
  setNetwork(type: NetworkType): void
  warnOfMemory(): void
}

export function poseSurroundings(): PosedSurroundings {
  const networkListeners = new Set<(type: NetworkType) => void>()
  const memoryListeners = new Set<() => void>()
  let chosen: NetworkType = 'wifi'
  const type = (): NetworkType => (navigator.onLine ? chosen : 'none')
  const tell = (): void => [...networkListeners].forEach((listener) => listener(type()))

  window.addEventListener('online', tell)
  window.addEventListener('offline', tell)
  return {
    network: { type: async () => type(), onChange: (listener) => listen(networkListeners, listener) },
    memory: { onWarning: (listener) => listen(memoryListeners, listener) },
    setNetwork(next) {
      chosen = next
      tell()
    },
    warnOfMemory: () => [...memoryListeners].forEach((listener) => listener()),
  }
}

function listen<Listener>(listeners: Set<Listener>, listener: Listener): () => void {
  listeners.add(listener)
  return () => void listeners.delete(listener)
}
