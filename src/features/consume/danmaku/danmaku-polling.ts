/*
 * Fetches danmaku events over plain requests, one after another, and hands them to a subscription.
 * Each answer moves a local cursor forward, and the next request asks from there. The loop ends
 * when the caller stops it or when anything in a round throws.
 */
import type { RequestClient } from '@/api/request-client'
import { isObjectRecord } from '@/lib/object-record'
import { withQuery } from '@/lib/query'
import { decodeDanmakuEvent, type DanmakuEvent, type DanmakuRealtimeCursor } from './danmaku-records'
import type { DanmakuSubscription } from './danmaku-requests'

interface Polling {
  readonly client: Pick<RequestClient, 'request'>
  /**
   * Counted from the end of one round to the next request, so requests never overlap.
   */
  readonly intervalMs: number
}

/** Asks for new danmaku again and again. The first failure ends it. */
export function pollDanmakuEvents({ client, intervalMs }: Polling, subscription: DanmakuSubscription): () => void {
  let { cursor } = subscription
  let isStopped = false
  let timer: ReturnType<typeof setTimeout> | undefined

  async function fetchEvents(): Promise<DanmakuEvent[]> {
    const { data } = await client.request(pollingPath(cursor, subscription.capabilityToken))
    const items = isObjectRecord(data) ? data.items : undefined
    if (!Array.isArray(items)) throw new Error('realtime.items must be an array')
    return items.map(decodeDanmakuEvent)
  }

  async function poll(): Promise<void> {
    try {
      const events = await fetchEvents()
      if (isStopped) return
      // Including the old value keeps the cursor in place on an empty answer and stops it from
      // moving back: at 6, events 5 and 7 give 7.
      const afterSequence = Math.max(cursor.afterSequence, ...events.map(({ sequence }) => sequence))
      cursor = { ...cursor, afterSequence }
      if (events.length > 0) subscription.onEvents(events)
      // Asked again because onEvents may have stopped the polling, and clearTimeout can't clear a
      // timer that is set afterwards.
      if (!isStopped) timer = setTimeout(poll, intervalMs)
    } catch {
      if (!isStopped) subscription.onDisconnect()
    }
  }

  void poll()
  return () => {
    isStopped = true
    clearTimeout(timer)
  }
}

const pollingPath = (cursor: DanmakuRealtimeCursor, capabilityToken?: string | null): string =>
  withQuery('/api/v1/events', {
    streamId: cursor.streamId,
    afterSequence: cursor.afterSequence,
    cursorScope: cursor.cursorScope,
    limit: 100,
    t: capabilityToken,
  })
