import type { NetworkType } from '@/platform/network'

export type ConnectionState = 'idle' | 'loading' | 'history-error' | 'session-error'

interface ReconnectOptions {
  connectionState(): ConnectionState
  reconnect(failure: 'history-error' | 'session-error'): void
}

/**
 * Lets a page that shows an error try again by itself: once, and only after the network has gone and come back. If the error stays,
 * its button is left.
 */
export function createReconnecting({ connectionState, reconnect }: ReconnectOptions) {
  let isArmed = false
  let isPending = false
  let wasOnline: boolean | undefined
  /** The question for the network, until it is answered or overtaken by news. */
  let question: { isFirst: boolean; hasComeOnline: boolean } | undefined

  /** While the page loads, it may yet succeed. */
  function reconcile(): void {
    const state = connectionState()
    if (!isPending || state === 'loading') return
    isPending = false
    if (state === 'idle') return
    isArmed = false
    reconnect(state)
  }

  function networkChanged(isOnline: boolean): void {
    if (isOnline) {
      if (question) question.hasComeOnline = true
      if (isArmed && wasOnline === false) isPending = true
    } else {
      question = undefined
      isPending = false
    }
    wasOnline = isOnline
    reconcile()
  }

  return {
    reconcile,
    networkChanged,
    reset(armed: boolean): void {
      isArmed = armed
      isPending = false
      wasOnline = undefined
      question = undefined
    },
    /** Asks how things stand. The answer may come after the first news. */
    async seed(readType: () => Promise<NetworkType>): Promise<void> {
      const own = { isFirst: wasOnline === undefined, hasComeOnline: false }
      question = own
      const type = await readType()
      if (question !== own) return
      question = undefined
      if (type === 'unknown') return
      if (!own.hasComeOnline) return networkChanged(type !== 'none')
      // It was offline when asked, and is online by now.
      if (own.isFirst && type === 'none' && isArmed) isPending = true
      reconcile()
    },
  }
}
