import * as v from 'valibot'
import { decodeAt, exactRecord, filledField, isoInstantField, openRecord, wholeNumberField } from '@/lib/decode-at'
import { isObjectRecord } from '@/lib/object-record'

const STREAM_PREFIX = 'premiere:'
export const premiereStreamId = (premiereId: string): string => STREAM_PREFIX + premiereId

const payloadRecord = v.custom<Record<string, unknown>>(isObjectRecord, 'realtime event payload must be an object')

/** Something that has happened at a premiere. What its payload holds depends on its kind. */
export const realtimeEventSchema = openRecord(
  {
    payload: v.nullish(payloadRecord, {}),
    eventId: filledField,
    premiereId: filledField,
    sequence: wholeNumberField(1),
    kind: filledField,
    projectionVersion: filledField,
  },
  'realtime event must be an object',
)
export type PremiereRealtimeEvent = Readonly<v.InferOutput<typeof realtimeEventSchema>>

/** Who reads: events of another premiere or another projection aren't theirs. */
export interface EventReader {
  streamId: string
  projectionVersion: string
}

/** Gives nothing for an event that isn't the reader's, or a danmaku that can't be shown. */
export function decodeRealtimeEvent(value: unknown, reader: EventReader): PremiereRealtimeEvent | undefined {
  const event = decodeAt('', realtimeEventSchema, value)
  return isFor(reader, event) ? event : undefined
}

const isFor = ({ streamId, projectionVersion }: EventReader, event: PremiereRealtimeEvent): boolean =>
  premiereStreamId(event.premiereId) === streamId && event.projectionVersion === projectionVersion && isReadable(event)

function isReadable(event: PremiereRealtimeEvent): boolean {
  try {
    decodePremiereDanmakuEvent(event)
    return true
  } catch {
    return false
  }
}

const responseSchema = openRecord(
  { items: v.array(v.unknown(), 'realtime.items must be an array') },
  'realtime response must be an object',
)

/** Events in the order of the server, some of which may have been left out. */
export interface EventPage {
  events: readonly PremiereRealtimeEvent[]
  /** Of the last event that was sent, readable or not: behind it one reads on. 0 for none. */
  lastSequence: number
  /** There may be more. */
  isFull: boolean
}

export interface LiveEventListener {
  onEvents(events: readonly PremiereRealtimeEvent[]): void
  /** Told once. To hear more, subscribe again. */
  onDisconnect(): void
}

export const EVENTS_PER_PAGE = 100

/** One event that breaks a rule fails the whole page: a reader that went on behind it would never hear of it. */
export function decodeEventPage(value: unknown, reader: EventReader): EventPage {
  const items = decodeAt('', responseSchema, value).items.map((item) => decodeAt('', realtimeEventSchema, item))
  return {
    events: items.filter((event) => isFor(reader, event)),
    lastSequence: Math.max(0, ...items.map(({ sequence }) => sequence)),
    isFull: items.length >= EVENTS_PER_PAGE,
  }
}

const danmakuFields = {
  actorRole: v.pipe(filledField, v.picklist(['audience', 'creator'], ' must be audience|creator')),
  danmakuId: filledField,
  programItemId: filledField,
  programOffsetMs: wholeNumberField(0),
  content: v.string(' must be a string'),
  actorDisplayName: filledField,
  occurredAt: isoInstantField,
}
const premiereDanmakuSchema = exactRecord(danmakuFields)
export type PremiereDanmaku = Readonly<v.InferOutput<typeof premiereDanmakuSchema>>

export const premiereDanmakuReceiptSchema = exactRecord({
  /** The server had this danmaku already. */
  deduplicated: v.boolean(' must be a boolean'),
  item: exactRecord({
    ...danmakuFields,
    actorDisplayName: v.pipe(
      v.nullable(filledField),
      v.transform((name) => name ?? ''),
    ),
  }),
  danmakuId: filledField,
})
export type PremiereDanmakuReceipt = Readonly<v.InferOutput<typeof premiereDanmakuReceiptSchema>>

export interface PremiereDanmakuEvent {
  readonly eventId: string
  readonly sequence: number
  /** Null for an event that has nothing to show. */
  readonly payload: PremiereDanmaku | null
}

const danmakuEventSchema = openRecord({
  eventId: filledField,
  sequence: wholeNumberField(1),
  payload: v.custom<object>(isObjectRecord, 'premiere.danmaku payload must be an object'),
})

/** Gives nothing for an event of any other kind. */
export function decodePremiereDanmakuEvent(value: unknown): PremiereDanmakuEvent | undefined {
  if (isObjectRecord(value) && value.kind !== 'premiere.danmaku') return undefined
  const { payload, ...event } = decodeAt('premiere event', danmakuEventSchema, value)
  const isEmpty = Object.keys(payload).length === 0
  return { ...event, payload: isEmpty ? null : decodeAt('premiere.danmaku payload', premiereDanmakuSchema, payload) }
}
