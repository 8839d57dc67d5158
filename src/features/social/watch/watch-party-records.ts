import * as v from 'valibot'
import { decodeOrNull, filledTrimmed, positiveInteger, wholeNumber, wordOr } from '@/lib/decode'
import { isObjectRecord } from '@/lib/object-record'
import type { Decoded } from '../inbox/inbox-pages'

const readiness = {
  readyMemberIds: v.pipe(
    v.array(filledTrimmed),
    v.check((ids) => new Set(ids).size === ids.length),
  ),
  readyState: v.picklist(['waiting', 'countdown']),
}
const readinessSchema = v.object(readiness)

const snapshotSchema = v.object({
  partyId: filledTrimmed,
  releaseId: filledTrimmed,
  hostId: filledTrimmed,
  state: v.literal('open'),
  lastSequence: wholeNumber,
  position: wholeNumber,
  playbackState: v.picklist(['playing', 'paused']),
  ...readiness,
})
/** A room in which people watch something together, as it stands after its last event. */
export type WatchPartySnapshot = Readonly<v.InferOutput<typeof snapshotSchema>>

/** Null as well when it is another room than the one that was asked for. */
export function decodeWatchParty(value: unknown, partyId?: string): WatchPartySnapshot | null {
  const snapshot = decodeOrNull(snapshotSchema, value)
  return partyId === undefined || snapshot?.partyId === partyId ? snapshot : null
}

const EVENT_KINDS = ['ready', 'play', 'pause', 'seek', 'chat'] as const
/** An event of a new kind has its place among the others, and changes nothing that this app shows. */
const eventHead = { eventId: filledTrimmed, sequence: positiveInteger, kind: wordOr(EVENT_KINDS, 'new') }
const eventSchema = v.pipe(
  v.object({
    ...eventHead,
    payload: v.fallback(v.record(v.string(), v.unknown()), {}),
  }),
  v.transform(({ payload, ...event }) => ({
    ...event,
    position: event.kind === 'new' ? null : decodeOrNull(wholeNumber, payload.position),
    /** Who is ready; only a "ready" event tells. */
    readiness: event.kind === 'ready' ? decodeOrNull(readinessSchema, payload) : null,
  })),
)
export type WatchPartyEvent = Readonly<v.InferOutput<typeof eventSchema>>

export const decodeCommandAnswer = (value: unknown, kind: WatchPartyEvent['kind']) => {
  const answer = decodeOrNull(v.object(eventHead), value)
  return answer?.kind === kind ? answer : null
}

export function decodeWatchPartyEvents(reply: unknown, afterSequence: number): Decoded<WatchPartyEvent[]> {
  if (!isObjectRecord(reply) || !Array.isArray(reply.items)) return { ok: false, reason: '共看事件响应不完整' }
  const events: WatchPartyEvent[] = []
  const seen = new Set<string>()
  let last = afterSequence
  for (const value of reply.items) {
    const event = decodeOrNull(eventSchema, value)
    if (!event || event.sequence <= last || seen.has(event.eventId)) {
      return { ok: false, reason: '共看事件发生重放或倒退' }
    }
    if (event.kind === 'ready' && !event.readiness) return { ok: false, reason: '共看准备事件缺少状态快照' }
    events.push(event)
    seen.add(event.eventId)
    last = event.sequence
  }
  return { ok: true, data: events }
}
