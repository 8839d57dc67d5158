/*
 * Reads one long response, cuts its text into frames and hands over each decoded event as a list
 * of one. An end, a failed request or a bad frame all lead to a single `onDisconnect`; an abort by
 * the returned function stays silent.
 */
import { createStreamEventReader } from '@/lib/stream-events'
import { streamText } from '@/platform/event-stream'
import { decodeRealtimeEvent, type EventReader, type LiveEventListener } from './event-decode'

interface StreamSource {
  url: string
  accessToken: string
  reader: EventReader
}

/** Hears of each event the moment it happens. */
export function startEventStream({ url, accessToken, reader }: StreamSource, listener: LiveEventListener): () => void {
  const controller = new AbortController()
  const { signal } = controller
  const headers = { Accept: 'text/event-stream', Authorization: `Bearer ${accessToken}` }

  async function read(): Promise<void> {
    try {
      const frames = createStreamEventReader()
      for await (const text of streamText({ url, headers, signal })) {
        for (const { data } of frames.read(text)) {
          if (signal.aborted) return
          // Frames without data are passed over, while data that isn't JSON throws and ends the
          // reading.
          const event = data && decodeRealtimeEvent(JSON.parse(data), reader)
          if (event) listener.onEvents([event])
        }
      }
    } catch {
      // However it ended, the listener is told the same.
    }
    if (!signal.aborted) listener.onDisconnect()
  }

  void read()
  return () => controller.abort()
}
