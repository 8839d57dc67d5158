/*
 * Turns the needs of a live premiere into requests and decodes what comes back. `fetchSnapshot`
 * and `fetchProgram` also remember the projection version and the items; event reading and
 * `resolvePlaybackDescriptor` depend on these, so they have to run first. Subscriptions use a
 * stream where that is allowed and possible, and polling otherwise. `dispose` stops all
 * subscriptions still open.
 */
import { loadConsumerApiClient } from '@/api/load-consumer-api-client'
import type { RequestClient } from '@/api/request-client'
import { withQuery } from '@/lib/query'
import { canStreamText } from '@/platform/event-stream'
import {
  decodeEventPage,
  EVENTS_PER_PAGE,
  premiereStreamId,
  type EventPage,
  type LiveEventListener,
} from './event-decode'
import { startEventPolling } from './event-polling'
import { startEventStream } from './event-stream'
import { decodeLiveSnapshot, decodeStageAudio, type PremiereLiveSnapshot, type StageAudio } from './live-decode'
import { premierePath } from '../wire-rules'
import type { EventCursor } from './live-session'
import { decodeMediaSource, type ProgramMediaIdentity, type ProgramMediaSource } from './media-source-decode'
import { decodeProgram, type ProgramItem } from './program-decode'
import { isPlayableItem } from './program-items'

/** The road of a live premiere to the server. Its reads throw what the client or a decoder throws. */
export interface PremiereLiveAdapter {
  isAuthenticated(): boolean
  fetchSnapshot(premiereId: string): Promise<PremiereLiveSnapshot>
  fetchProgram(premiereId: string): Promise<readonly ProgramItem[]>
  pollEvents(cursor: EventCursor): Promise<EventPage>
  /**
   * The returned function ends the subscription without a call of `onDisconnect`.
   */
  subscribeEvents(cursor: EventCursor, listener: LiveEventListener): () => void
  /** Null when the film has no address, or the server doesn't give it. */
  resolvePlaybackDescriptor(wanted: ProgramMediaIdentity): Promise<ProgramMediaSource | null>
  resolveStitchedManifestUrl(premiereId: string, fromStart?: boolean): string | null
  /** Asked for ahead, the stream starts at once. */
  prepareStitchedManifest(premiereId: string, signal: AbortSignal): Promise<void>
  transportMode(): 'sse' | 'polling'
  dispose(): void
}

/**
 * Without a client, the consumer's one is loaded on request. Without a session nobody counts as
 * signed in, and events are polled.
 */
export interface LiveAdapterOptions {
  client?: Pick<RequestClient, 'request'>
  session?: { getAccessToken(): string | null | undefined }
  sseEnabled?: boolean
  pollingIntervalMs?: number
  baseUrl?: string
}

const STAGE_READ = { method: 'GET', headers: { 'X-LUMO-Premiere-Stage': 'true' } }

const eventCursorQuery = ({ streamId, afterSequence, cursorScope }: EventCursor) => ({
  streamId,
  afterSequence,
  cursorScope,
  limit: EVENTS_PER_PAGE,
})

export function createPremiereLiveHttpAdapter(options: LiveAdapterOptions = {}): PremiereLiveAdapter {
  const { session, sseEnabled = false } = options
  const origin = (options.baseUrl ?? '').replace(/\/$/, '')
  const intervalMs = pollingInterval(options.pollingIntervalMs)
  // Projection versions by stream id, while the programs below are kept by premiere id.
  const projections = new Map<string, string>()
  const programs = new Map<string, readonly ProgramItem[]>()
  const subscriptions = new Set<() => void>()
  // Shared by all subscriptions and never set back: after one broken stream, each new subscription
  // of this adapter polls.
  let hasStreamFailed = false

  async function request(path: string, init = {}): Promise<unknown> {
    const client = options.client ?? (await loadConsumerApiClient())
    return (await client.request(path, init)).data
  }

  // A poll calls this after its answer has come, so a newer snapshot counts at once. A stream
  // keeps the version it was opened with until somebody subscribes again.
  const readerOf = ({ streamId }: EventCursor) => ({ streamId, projectionVersion: projections.get(streamId) ?? '' })
  const transportMode = () => (sseEnabled && !hasStreamFailed && canStreamText() ? 'sse' : 'polling')

  async function pollEvents(cursor: EventCursor): Promise<EventPage> {
    return decodeEventPage(await request(withQuery('/api/v1/events', eventCursorQuery(cursor))), readerOf(cursor))
  }

  function startTransport(cursor: EventCursor, listener: LiveEventListener): () => void {
    const accessToken = session?.getAccessToken()
    // A stream needs a token in its header, so without one this polls even if `transportMode` says
    // sse.
    if (transportMode() === 'polling' || !accessToken)
      return startEventPolling(pollEvents, cursor, listener, intervalMs)
    // This address is opened outside the request client, which gets bare paths, so the origin has
    // to be put in front.
    const url = origin + withQuery('/api/v1/events/stream', { ...eventCursorQuery(cursor), live: true })
    return startEventStream(
      { url, accessToken, reader: readerOf(cursor) },
      {
        onEvents: listener.onEvents,
        onDisconnect() {
          // Set before the listener is told, so that one which subscribes again right away gets
          // polling.
          hasStreamFailed = true
          listener.onDisconnect()
        },
      },
    )
  }

  return {
    pollEvents,
    transportMode,
    isAuthenticated: () => Boolean(session?.getAccessToken()),

    async fetchSnapshot(premiereId) {
      const snapshot = decodeLiveSnapshot(await request(premierePath(premiereId, 'live-snapshot'), STAGE_READ))
      projections.set(premiereStreamId(premiereId), snapshot.projectionVersion)
      return snapshot
    },

    async fetchProgram(premiereId) {
      const program = decodeProgram(await request(premierePath(premiereId, 'program'), STAGE_READ), premiereId)
      programs.set(premiereId, program)
      return program
    },

    subscribeEvents(cursor, listener) {
      const stopTransport = startTransport(cursor, listener)
      const stop = () => {
        // `delete` is true only the first time, so a second stop does nothing.
        if (subscriptions.delete(stop)) stopTransport()
      }
      subscriptions.add(stop)
      return stop
    },

    async resolvePlaybackDescriptor(wanted) {
      const { premiereId, programItemId } = wanted
      const item = programs.get(premiereId)?.find((one) => one.programItemId === programItemId)
      // The wish must match the remembered program in medium, generation and delivery. One from an
      // older program ends here, without a request.
      if (!item || !isPlayableItem(item.type) || !isSameFilm(item, wanted)) return null
      const path = premierePath(premiereId, `program-items/${encodeURIComponent(programItemId)}/playback-descriptor`)
      try {
        // Awaited by the `try`: a failed request and a descriptor that the decoder refuses both
        // become null.
        return decodeMediaSource(await request(path), wanted, item.type)
      } catch {
        return null
      }
    },

    resolveStitchedManifestUrl: (premiereId, fromStart) =>
      premiereId.trim() ? origin + withQuery(premierePath(premiereId, 'stitched.m3u8'), { fromStart }) : null,

    async prepareStitchedManifest(premiereId, signal) {
      // The answer is dropped, since the request itself is the point; a failure or an abort
      // reaches the caller.
      await request(premierePath(premiereId, 'stitched.m3u8'), { responseMode: 'raw', signal })
    },

    dispose() {
      // Each stop takes itself out of the set during the loop, which a Set allows without skipping
      // the others.
      for (const stop of subscriptions) stop()
    },
  }
}

const isSameFilm = (item: ProgramItem, { mediaId, mediaGeneration, deliveryId }: ProgramMediaIdentity): boolean =>
  item.mediaId === mediaId && item.mediaGeneration === mediaGeneration && item.deliveryId === deliveryId

function pollingInterval(wishedMs = 3000): number {
  // 100 becomes 250, 60000 becomes 30000 and 999.7 becomes 999. Infinity isn't finite, so it gives
  // 3000 and not the upper limit.
  return Number.isFinite(wishedMs) ? Math.min(Math.max(250, Math.floor(wishedMs)), 30_000) : 3000
}

/** A speech whose sound has run out; the token comes with the stage. */
export async function resumeStageAudio(premiereId: string, token: string): Promise<StageAudio & { audioUrl: string }> {
  // Works without an adapter, so it loads the client itself; errors of the request or the decoder
  // go to the caller.
  const client = await loadConsumerApiClient()
  const headers = { 'Content-Type': 'application/json' }
  const init = { method: 'POST', headers, body: JSON.stringify({ token }) }
  const { data } = await client.request(premierePath(premiereId, 'ceremony-audio/resume'), init)
  return decodeStageAudio(data)
}
