import { watch } from 'vue'
import { onNetworkChange, readNetworkType } from '@/platform/network'
import { createReconnecting, type ConnectionState } from './reconnecting'

interface NetworkWatchOptions {
  connectionState(): ConnectionState
  /** The page shows an error that may be over now. */
  reconnect(failure: 'history-error' | 'session-error'): void
  /** The page has something to show, which may be old by now. */
  refresh(): void
}

/** Follows the network while the page is in front. */
export function createNetworkWatch({ connectionState, reconnect, refresh }: NetworkWatchOptions) {
  const reconnecting = createReconnecting({ connectionState, reconnect })
  let stopListening: (() => void) | undefined
  const stopWatching = watch(connectionState, reconnecting.reconcile)

  function stop(): void {
    reconnecting.reset(false)
    stopListening?.()
    stopListening = undefined
  }

  return {
    start(): void {
      stop()
      reconnecting.reset(true)
      stopListening = onNetworkChange(({ isConnected }) => {
        reconnecting.networkChanged(isConnected)
        if (isConnected) refresh()
      })
      void reconnecting.seed(readNetworkType)
    },
    stop,
    /** What was lost belongs to a chat or a person that has gone. */
    disarm: (): void => reconnecting.reset(false),
    dispose(): void {
      stop()
      stopWatching()
    },
  }
}
