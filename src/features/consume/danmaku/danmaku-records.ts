import * as v from 'valibot'
import { decodeAt, exactRecord, filledField, isoInstantField, wholeNumberField } from '@/lib/decode-at'
import { isObjectRecord } from '@/lib/object-record'

/** One comment that flies over a video. */
const danmakuItemSchema = exactRecord({
  actorRole: v.pipe(filledField, v.picklist(['audience', 'creator'], ' must be audience|creator')),
  danmakuId: filledField,
  /** Where in the video it appears. */
  playbackMs: wholeNumberField(0),
  content: v.string(' must be a string'),
  createdAt: isoInstantField,
})
export type DanmakuItem = Readonly<v.InferOutput<typeof danmakuItemSchema>>

export const decodeDanmakuItem = (value: unknown, place = 'danmaku'): DanmakuItem =>
  decodeAt(place, danmakuItemSchema, value)

const CREATED = 'danmaku.created'

export interface DanmakuEvent {
  readonly eventId: string
  readonly sequence: number
  readonly kind: string
  /** What was sent; null for an event of any other kind. */
  readonly item: DanmakuItem | null
}

const eventSchema = v.pipe(
  v.custom<Record<string, unknown>>(isObjectRecord, ' must be an object'),
  // Now every key is there, and a missing one breaks its own rule.
  v.transform(({ eventId, sequence, kind, payload }) => ({ eventId, sequence, kind, payload })),
  v.object({ eventId: filledField, sequence: wholeNumberField(1), kind: filledField, payload: v.unknown() }),
)

export function decodeDanmakuEvent(value: unknown): DanmakuEvent {
  const { payload, ...event } = decodeAt('danmaku event', eventSchema, value)
  return { ...event, item: event.kind === CREATED ? decodeDanmakuItem(payload, 'danmaku event.payload') : null }
}

/** Whether a user wants to see danmaku. */
export const danmakuPreferenceSchema = exactRecord({
  enabled: v.boolean(' must be a boolean'),
  updatedAt: v.nullish(isoInstantField, null),
  revision: wholeNumberField(0),
})
export type DanmakuPreference = Readonly<v.InferOutput<typeof danmakuPreferenceSchema>>

export const decodeDanmakuPreference = (value: unknown): DanmakuPreference =>
  decodeAt('danmaku preference', danmakuPreferenceSchema, value)

/** Where the new danmaku of a video begin. */
const danmakuCursorSchema = exactRecord({
  streamId: filledField,
  cursorScope: filledField,
  afterSequence: wholeNumberField(0),
})
export type DanmakuRealtimeCursor = Readonly<v.InferOutput<typeof danmakuCursorSchema>>

export const danmakuHistorySchema = exactRecord({
  items: v.array(danmakuItemSchema, ' must be an array'),
  /** Null on the last page. */
  nextCursor: v.nullable(v.string(' must be a string or null')),
  realtime: danmakuCursorSchema,
})
export type DanmakuHistoryPage = Readonly<v.InferOutput<typeof danmakuHistorySchema>>

export const danmakuReceiptSchema = exactRecord({
  deduplicated: v.boolean(' must be a boolean'),
  danmakuId: filledField,
  item: danmakuItemSchema,
})
export type DanmakuReceipt = Readonly<v.InferOutput<typeof danmakuReceiptSchema>>
