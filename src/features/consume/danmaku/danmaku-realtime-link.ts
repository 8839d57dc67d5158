import type { DanmakuItem, DanmakuRealtimeCursor } from './danmaku-records'
import type { Retry } from './danmaku-retry'
import type { DanmakuTransport } from './danmaku-transport'

interface RealtimeLinkOptions {
  readonly transport: Pick<DanmakuTransport, 'subscribe'>
  readonly capabilityToken?: string | null
  readonly retry: Retry
  onItems(items: readonly DanmakuItem[]): void
  /** The subscription has ended, and it is time for a new one. */
  reconnect(): void
}

interface Subscription {
  unsubscribe?: () => void
}

/** Keeps at most one subscription to the new danmaku of a video. */
export function createDanmakuRealtimeLink(options: RealtimeLinkOptions) {
  const { transport, capabilityToken, retry, onItems, reconnect } = options
  let current: Subscription | undefined

  function close(): void {
    retry.cancel()
    const closed = current
    current = undefined
    closed?.unsubscribe?.()
  }

  return {
    /** Does nothing while a subscription lasts. */
    open(cursor: DanmakuRealtimeCursor): void {
      if (current) return
      retry.cancel()
      const opened: Subscription = {}
      current = opened
      opened.unsubscribe = transport.subscribe({
        cursor,
        capabilityToken,
        onEvents: (events) => onItems(events.flatMap(({ item }) => item ?? [])),
        onDisconnect() {
          // What was closed or replaced has nothing to say any more; the current one always comes back.
          if (current !== opened) return
          current = undefined
          retry.start(reconnect)
        },
      })
    },
    /** A subscription that has lasted so far counts as a working one. */
    confirm(): void {
      if (current) retry.reset()
    },
    close,
  }
}
