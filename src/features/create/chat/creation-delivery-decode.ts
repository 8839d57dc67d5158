/*
 * Decodes the questions that the server delivers into the chat, and the state of the deliveries as
 * a whole, from untyped values. Small schemas build up: a delivery goes into an item, items into
 * the found state, and that into the variant over status. Plain objects drop unknown keys, strict
 * ones refuse them, and a lenient field loses a bad value without harming its record. Checks
 * across fields follow where shape alone can't tell, such as a current id that no item has.
 */
import * as v from 'valibot'
import { decodeOrNull, filled, lenient, sha256Digest, textIfGiven } from '@/lib/decode'
import { isObjectRecord } from '@/lib/object-record'

/**
 * A fraction passes here, Infinity doesn't; fields that need whole numbers use the next schema.
 */
const numberIfGiven = lenient(v.pipe(v.number(), v.finite()))
const safeInteger = v.pipe(v.number(), v.safeInteger())

/** The message in the chat's history that shows a reply. */
const replyBindingSchema = v.object({
  kind: v.literal('message'),
  seq: v.pipe(safeInteger, v.minValue(1)),
  textHash: sha256Digest,
})
export type ReplyBinding = v.InferOutput<typeof replyBindingSchema>

export const deliveryReceiptSchema = v.strictObject({ deliveryId: filled })
export type DeliveryReceipt = v.InferOutput<typeof deliveryReceiptSchema>

const nextStepSchema = v.object({ kind: filled, nextStage: textIfGiven })
export type VoiceNextStep = v.InferOutput<typeof nextStepSchema>

/**
 * The delivery takes this as optional but not as lenient: one key too many, or a part of 1.5,
 * refuses the delivery instead of leaving the target out.
 */
const targetSchema = v.variant('kind', [
  v.strictObject({ kind: v.literal('review_item'), itemId: filled }),
  v.strictObject({ kind: v.literal('method_option'), optionId: filled }),
  v.strictObject({ kind: v.literal('character_person'), personId: filled, mode: v.picklist(['intro', 'detail']) }),
  v.strictObject({ kind: v.literal('outline_recap'), recapId: filled, part: v.pipe(safeInteger, v.minValue(0)) }),
])

/**
 * A delivery with a kind may carry none of these names, not even with null as the value. The check
 * runs on the raw object, before the lenient question field could drop a bad value and hide that
 * it was there. Without a kind the names are free.
 */
const NOT_WITH_A_CLARIFICATION =
  'projectVersion target stage assetRevisionId assetHash script scriptHash sourceHash question'.split(' ')

/** One question that the interviewer has put into the chat. */
const creationDeliverySchema = v.pipe(
  v.custom<Record<string, unknown>>(isObjectRecord),
  v.check((raw) => raw.kind === undefined || NOT_WITH_A_CLARIFICATION.every((name) => raw[name] === undefined)),
  v.object({
    deliveryId: filled,
    questionText: filled,
    kind: v.optional(v.literal('direction_clarification')),
    target: v.optional(targetSchema),
    question: lenient(nextStepSchema),
    characterOrder: lenient(v.array(filled)),
    renderedReply: lenient(v.object({ ...replyBindingSchema.entries, text: v.string() })),
    topic: textIfGiven,
    ownerUserId: textIfGiven,
    storyId: textIfGiven,
    sessionId: textIfGiven,
    requestId: textIfGiven,
    fingerprint: textIfGiven,
    stage: textIfGiven,
    assetRevisionId: textIfGiven,
    assetHash: textIfGiven,
    script: textIfGiven,
    scriptHash: textIfGiven,
    optionId: textIfGiven,
    sourceHash: textIfGiven,
    characterOrderHash: textIfGiven,
    questionId: textIfGiven,
    availableAt: textIfGiven,
    sentAt: textIfGiven,
    renderedAt: textIfGiven,
    playbackEndedAt: textIfGiven,
    projectVersion: numberIfGiven,
    anchorSeq: numberIfGiven,
  }),
  v.check(
    ({ target, question }) =>
      target?.kind !== 'character_person' || (question?.kind === 'explain_only' && question.nextStage === undefined),
  ),
)
export type CreationDelivery = v.InferOutput<typeof creationDeliverySchema>

/**
 * A bad binding costs only the link to the history; the question itself stays.
 */
const creationDeliveryItemSchema = v.object({
  delivery: creationDeliverySchema,
  sourceStatus: v.picklist(['current', 'stale', 'unknown']),
  questionActive: v.boolean(),
  replyBinding: lenient(replyBindingSchema),
  supersededReplySeq: lenient(safeInteger),
})
export type CreationDeliveryItem = v.InferOutput<typeof creationDeliveryItemSchema>

/**
 * Missing and null both pass, but a number such as 5 refuses the whole state.
 */
const focusStoryId = v.optional(v.nullable(filled))

const foundDeliveriesSchema = v.pipe(
  v.object({
    status: v.literal('found'),
    items: v.array(creationDeliveryItemSchema),
    currentDeliveryId: v.nullable(filled),
    focusStoryId,
  }),
  v.check(({ items, currentDeliveryId }) => {
    // A repeated id shrinks the set: two items with d1 give size 1 against length 2, and the state
    // is refused.
    const ids = new Set(items.map(({ delivery }) => delivery.deliveryId))
    // Null is allowed even beside items. An id has to be among theirs, so an empty list goes only
    // with null.
    return ids.size === items.length && (currentDeliveryId === null || ids.has(currentDeliveryId))
  }),
)

export const creationDeliveryStateSchema = v.variant('status', [
  v.object({ status: v.literal('absent'), focusStoryId }),
  v.object({ status: v.picklist(['unknown', 'unavailable']), message: filled }),
  foundDeliveriesSchema,
])
export type CreationDeliveryState = v.InferOutput<typeof creationDeliveryStateSchema>

// One bad field refuses the whole record; half of one would be shown as something else.
export const decodeCreationDelivery = (value: unknown): CreationDelivery | null =>
  decodeOrNull(creationDeliverySchema, value)
export const decodeCreationDeliveryItem = (value: unknown): CreationDeliveryItem | null =>
  decodeOrNull(creationDeliveryItemSchema, value)
export const decodeCreationDeliveryState = (value: unknown): CreationDeliveryState | null =>
  decodeOrNull(creationDeliveryStateSchema, value)
export const decodeDeliveryReceipt = (value: unknown): DeliveryReceipt | null =>
  decodeOrNull(deliveryReceiptSchema, value)

/** The binding itself; nothing when the value is none. */
export const isVoiceHistoryMessage = (value: unknown): ReplyBinding | undefined =>
  decodeOrNull(replyBindingSchema, value) ?? undefined
export const decodeVoiceNextStep = (value: unknown): VoiceNextStep | undefined =>
  decodeOrNull(nextStepSchema, value) ?? undefined

/**
 * A missing kind gives true as well.
 */
export const isNotDirectionClarification = ({ kind }: { kind?: string }): boolean => kind !== 'direction_clarification'
