/*
 * Carries danmaku requests to the server and checks the answers before anyone sees them. History,
 * sending and preferences go through the API client, and their data is decoded, so an answer of
 * another shape rejects the promise. Subscriptions read a stream where that is switched on and
 * possible, and poll otherwise. The transport remembers a stream that has ended, and from then on
 * its new subscriptions poll.
 */
import { getConsumerApiClient } from '@/api/consumer-auth'
import type { RequestClient } from '@/api/request-client'
import { decodeAt } from '@/lib/decode-at'
import { withQuery } from '@/lib/query'
import { canStreamText } from '@/platform/event-stream'
import { pollDanmakuEvents } from './danmaku-polling'
import {
  danmakuHistorySchema,
  danmakuReceiptSchema,
  decodeDanmakuPreference,
  type DanmakuHistoryPage,
  type DanmakuPreference,
  type DanmakuReceipt,
} from './danmaku-records'
import type { DanmakuHistoryQuery, DanmakuSubscription, DanmakuTimelineIdentity, VodDanmaku } from './danmaku-requests'
import { streamDanmakuEvents } from './danmaku-stream'

export interface DanmakuTransport {
  /** Gives the call that ends the subscription. */
  subscribe(subscription: DanmakuSubscription): () => void
  history(query: DanmakuHistoryQuery): Promise<DanmakuHistoryPage>
  sendVod(danmaku: VodDanmaku): Promise<DanmakuReceipt>
  getPreference(): Promise<DanmakuPreference>
  putPreference(enabled: boolean): Promise<DanmakuPreference>
}

export interface DanmakuTransportOptions {
  client?: Pick<RequestClient, 'request'>
  /** Reads new danmaku from a stream as long as that works, instead of asking for them again and again. */
  sseEnabled?: boolean
  /** Only the stream needs it: other requests go through the client. */
  session?: { getAccessToken(): string | null | undefined }
  /** Before the stream's path. */
  baseUrl?: string
  pollingIntervalMs?: number
}

const PREFERENCE_PATH = '/api/v1/danmaku/preferences'

/** The one road between danmaku and the server. Its requests fail with what the client throws. */
export function createDanmakuTransport(options: DanmakuTransportOptions = {}): DanmakuTransport {
  // The shared client is looked up at each request, not when the transport is created, so creating
  // one does not need it yet.
  const { client = { request: (...call) => getConsumerApiClient().request(...call) }, sseEnabled = false } = options
  const polling = { client, intervalMs: clampInterval(options.pollingIntervalMs) }
  // Belongs to the transport and not to one subscription, and is never reset: one ended stream
  // moves all later subscriptions to polling.
  let hasStreamFailed = false

  function subscribe(subscription: DanmakuSubscription): () => void {
    if (!sseEnabled || hasStreamFailed || !canStreamText()) return pollDanmakuEvents(polling, subscription)
    const onDisconnect = (): void => {
      // Set before the subscriber is told, so that one who subscribes again right inside
      // onDisconnect already gets polling. The transport does not reconnect by itself.
      hasStreamFailed = true
      subscription.onDisconnect()
    }
    return streamDanmakuEvents(options, { ...subscription, onDisconnect })
  }

  async function send(method: string, path: string, body: object): Promise<unknown> {
    return (await client.request(path, { method, body: JSON.stringify(body) })).data
  }

  return {
    subscribe,
    // What is left in identity names the video and goes into the path; the other fields become the
    // query.
    async history({ fromMs, toMs, cursor, limit, capabilityToken, ...identity }) {
      const path = withQuery(timelinePath(identity), { fromMs, toMs, cursor, limit, t: capabilityToken })
      return decodeAt('danmaku history', danmakuHistorySchema, (await client.request(path)).data)
    },
    async sendVod({ clientMessageId, position, content, ...identity }) {
      const data = await send('POST', timelinePath(identity), { clientMessageId, position, content })
      return decodeAt('danmaku receipt', danmakuReceiptSchema, data)
    },
    getPreference: async () => decodeDanmakuPreference((await client.request(PREFERENCE_PATH)).data),
    putPreference: async (enabled) => decodeDanmakuPreference(await send('PUT', PREFERENCE_PATH, { enabled })),
  }
}

function timelinePath({ releaseId, episodeId, videoMediaId }: DanmakuTimelineIdentity): string {
  // Equal truth values mean that both ids are given or neither is. An empty string counts as not
  // given.
  if (Boolean(episodeId) === Boolean(videoMediaId)) throw new Error('one danmaku timeline identity is required')
  const video = episodeId
    ? `episodes/${encodeURIComponent(episodeId)}`
    : `videos/${encodeURIComponent(videoMediaId ?? '')}`
  return `/api/v1/releases/${encodeURIComponent(releaseId)}/${video}/danmaku`
}

/**
 * Without an interval the default NaN leads to 3000, as Infinity does. Otherwise 1234.9 becomes
 * 1234, 100 becomes 250 and 60000 becomes 30000.
 */
const clampInterval = (intervalMs = Number.NaN): number =>
  Number.isFinite(intervalMs) ? Math.min(30_000, Math.max(250, Math.floor(intervalMs))) : 3000
