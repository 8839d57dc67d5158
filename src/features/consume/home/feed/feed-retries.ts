/*
 * Holds a failed first page until another try makes sense. A passing failure waits for a short
 * timer when there is a connection and for the network when there is none, and losing the
 * connection turns the first kind of waiting into the second. Sequence and tab are compared with
 * the feed's before running, so a retry for a feed the viewer has left is dropped.
 */
import type { FeedFailure } from './fetch-feed'
import type { HomeFeedCore } from './home-feed-core'
import type { FeedTab } from './home-feed-page'

const RETRY_DELAY_MS = 750

interface Retry {
  readonly sequence: number
  readonly tab: FeedTab
}

export type ScheduleRetry = (retry: () => void, delayMs: number) => () => void

export const retryLater: ScheduleRetry = (retry, delayMs) => {
  const timer = setTimeout(retry, delayMs)
  return () => clearTimeout(timer)
}

/** Tries a failed first page once more by itself: after a moment, or when the network is back. */
export function createFeedRetries(core: HomeFeedCore, scheduleRetry: ScheduleRetry) {
  const { memory, view } = core
  let scheduled: (Retry & { cancel: () => void }) | undefined
  let onReconnect: Retry | undefined

  const isConnected = (): boolean => !['none', 'unknown'].includes(memory.networkType)
  const isCurrent = ({ sequence, tab }: Retry): boolean => sequence === memory.sequence && tab === view.feedTab.value
  const isSeen = (): boolean => memory.isAlive && memory.isVisible

  function cancelScheduled(): void {
    scheduled?.cancel()
    scheduled = undefined
  }

  // Automatic retry is switched off for this load, so a second failure doesn't start another
  // round.
  function run({ tab }: Retry): void {
    void core.load({ feedType: tab, allowAutoRetry: false })
  }

  return {
    drop(): void {
      cancelScheduled()
      onReconnect = undefined
    },
    consider({ phase, kind, status }: FeedFailure, retry: Retry): void {
      // A status of 503 passes and 404 doesn't, unless the kind itself names a network failure or
      // timeout.
      const isTransient = ['network_error', 'timeout'].includes(kind) || (status !== null && status >= 500)
      if (phase !== 'request' || !isTransient) return
      if (!isConnected()) {
        onReconnect = retry
        return
      }
      const cancel = scheduleRetry(() => {
        // The timer has fired, so there is nothing left to cancel or to move to the network.
        scheduled = undefined
        if (!isSeen() || !isCurrent(retry)) return
        if (isConnected()) run(retry)
        else onReconnect = retry
      }, RETRY_DELAY_MS)
      scheduled = { ...retry, cancel }
    },
    /** A retry that was about to run waits for the network instead. */
    takeDisconnect(): void {
      if (!scheduled) return
      const { sequence, tab } = scheduled
      cancelScheduled()
      onReconnect = { sequence, tab }
    },
    takeReconnect(): void {
      // While the page is hidden the retry stays stored for a later call.
      if (!onReconnect || !isConnected() || !isSeen()) return
      const retry = onReconnect
      onReconnect = undefined
      if (isCurrent(retry)) run(retry)
    },
  }
}
