import { withQuery } from '@/lib/query'
import { streamText } from '@/platform/event-stream'
import { decodeDanmakuEvent, type DanmakuEvent } from './danmaku-records'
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
  const headers = { Accept: 'text/event-stream', ...(accessToken && { Authorization: `Bearer ${accessToken}` }) }
  const url = (source.baseUrl ?? '').replace(/\/$/, '') + streamPath(subscription)

  async function read(): Promise<void> {
    try {
      let rest = ''
      for await (const text of streamText({ url, headers, signal })) {
        const blocks = (rest + text).split(/\r?\n\r?\n/)
        rest = blocks.pop() ?? ''
        for (const event of blocks.flatMap(readEvent)) {
          if (signal.aborted) return
          subscription.onEvents([event])
        }
      }
    } catch {
      // However it ended, the subscriber is told the same.
    }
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

/** Comments and keep-alives carry no data. */
function readEvent(block: string): DanmakuEvent[] {
  const data = block
    .split(/\r?\n/)
    .filter((line) => line.startsWith('data:'))
    .map((line) => line.slice('data:'.length).trimStart())
    .join('\n')
  return data ? [decodeDanmakuEvent(JSON.parse(data))] : []
}
