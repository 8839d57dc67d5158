/*
 * Holds one event stream open and passes each decoded danmaku event to the subscription as it
 * arrives. A single abort signal ties the request, the reading loop and the returned stop function
 * together. An ending that the caller didn't ask for is reported once through onDisconnect.
 */
import { withQuery } from '@/lib/query'
import { createStreamEventReader } from '@/lib/stream-events'
import { streamText } from '@/platform/event-stream'
import { decodeDanmakuEvent } from './danmaku-records'
import type { DanmakuSubscription } from './danmaku-requests'

interface StreamSource {
  session?: { getAccessToken(): string | null | undefined }
  baseUrl?: string
}

/** Hears of new danmaku the moment they are sent. */
export function streamDanmakuEvents(source: StreamSource, subscription: DanmakuSubscription): () => void {
  const controller = new AbortController()
  const { signal } = controller
  const accessToken = source.session?.getAccessToken()
  // Spreading a missing token adds nothing, so the request then goes out without an Authorization
  // header.
  const headers = { Accept: 'text/event-stream', ...(accessToken && { Authorization: `Bearer ${accessToken}` }) }
  const url = (source.baseUrl ?? '').replace(/\/$/, '') + streamPath(subscription)

  async function read(): Promise<void> {
    try {
      const events = createStreamEventReader()
      for await (const text of streamText({ url, headers, signal })) {
        for (const { data } of events.read(text)) {
          // Asked before each event, because onEvents may stop the stream while others from the
          // same text are left.
          if (signal.aborted) return
          if (data) subscription.onEvents([decodeDanmakuEvent(JSON.parse(data))])
        }
      }
    } catch {
      // However it ended, the subscriber is told the same.
    }
    // Reached after a normal end and after an error alike, including data that can't be decoded.
    if (!signal.aborted) subscription.onDisconnect()
  }

  void read()
  return () => controller.abort()
}

function streamPath({ cursor, capabilityToken }: DanmakuSubscription): string {
  return withQuery('/api/v1/events/stream', {
    streamId: cursor.streamId,
    afterSequence: cursor.afterSequence,
    cursorScope: cursor.cursorScope,
    live: true,
    t: capabilityToken,
  })
}
