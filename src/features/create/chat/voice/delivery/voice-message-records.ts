/*
 * Checks and normalises what the server says of voice messages, receipts and quotes, and derives
 * the types from the same schemas. The message schema is nested in that of a receipt, so an
 * invalid message refuses its whole receipt. A bad value has one of three effects: it refuses the
 * record, `lenient` drops it to undefined, or `readAs` maps it to a fallback. The decoders answer
 * null for a refused record and leave the choice of error to their callers.
 */
import * as v from 'valibot'
import { decodeOrNull, filledTrimmed, lenient, positiveInteger, wholeNumber } from '@/lib/decode'
import { readAloudRefSchema, replyItemSchema } from '../../api/chat-records'
import { creationAnswerStateSchema } from '../../creation-answer-decode'
import { creationDeliveryStateSchema, deliveryReceiptSchema } from '../../creation-delivery-decode'
import { ARCHIVE_STATES, WAVEFORM_STATES } from '../../messages/voice-bubble'
import { trimmedText } from '../outbox/voice-readers'
import { waveformSchema } from '../waveform'

/** Refuses no value: `read` decides what a missing or wrong one becomes. */
const readAs = <T>(read: (value: unknown) => T) => v.pipe(v.optional(v.unknown(), null), v.transform(read))
/**
 * Blank text becomes null like a missing one, so later code needs to test for null only.
 */
const trimmedOrNull = readAs((value) => trimmedText(value) || null)
const textOrNull = readAs((value) => (typeof value === 'string' ? value : null))
const numberOrNull = readAs((value) => (typeof value === 'number' ? value : null))
/**
 * Keeps "not told" apart from false. `isDiscardableVoiceFailure`, for one, is blocked by false but
 * not by undefined.
 */
const flagIfGiven = lenient(v.boolean())
/**
 * Anything but a real true is false, including a missing value and the text 'true'.
 */
const trueOnly = readAs((value) => value === true)
const id = filledTrimmed

/**
 * A malformed `deliveryRevision` or `creationDeliveryRef` refuses the message instead of being
 * dropped, since a dropped one would look like a server that sent none. The duration is tested
 * before it is rounded: 0 is refused, and 1200.4 becomes 1200. The two checks at the end tie
 * fields together: without a mediaId the archive must be pending or failed, and without a waveform
 * its state must be given and differ from `ready`.
 */
const voiceMessageSchema = v.pipe(
  v.object({
    voiceMessageId: id,
    chatId: id,
    /** The first attempt to send it. */
    clientRequestId: readAs(trimmedText),
    /** The latest attempt. */
    deliveryRequestId: lenient(id),
    /** Grows with every change of the delivery. */
    deliveryRevision: v.optional(wholeNumber),
    mediaId: trimmedOrNull,
    archiveState: lenient(v.picklist(ARCHIVE_STATES)),
    archiveFailureCode: trimmedOrNull,
    durationMs: v.pipe(v.number(), v.finite(), v.gtValue(0), v.transform(Math.round)),
    waveform: v.nullish(waveformSchema, null),
    waveformState: lenient(v.picklist(WAVEFORM_STATES)),
    transcript: readAs((value) => (typeof value === 'string' ? value : '')),
    state: v.picklist(['received', 'delivered', 'failed', 'deleted']),
    userMessageEventId: trimmedOrNull,
    createdAt: textOrNull,
    failureCode: trimmedOrNull,
    failureStage: trimmedOrNull,
    deliveryAttempted: trueOnly,
    retryAllowed: flagIfGiven,
    discardAllowed: flagIfGiven,
    deliveryOutcome: lenient(v.picklist(['pending', 'succeeded', 'failed', 'unknown'])),
    updatedAt: textOrNull,
    creationDeliveryRef: v.optional(deliveryReceiptSchema),
  }),
  v.check(({ mediaId, archiveState }) => mediaId !== null || archiveState === 'pending' || archiveState === 'failed'),
  v.check(({ waveform, waveformState }) => waveform !== null || (waveformState ?? 'ready') !== 'ready'),
)

/** What the server knows of a voice message. */
export type VoiceMessageStatus = v.InferOutput<typeof voiceMessageSchema>

/** The same as the server sends it. */
export type VoiceMessageInput = v.InferInput<typeof voiceMessageSchema>

export const decodeVoiceMessage = (value: unknown): VoiceMessageStatus | null => decodeOrNull(voiceMessageSchema, value)

/** A receipt with half a reply would be shown as something else. */
const wholeReplySchema = v.object({
  ...replyItemSchema.entries,
  role: v.literal('assistant'),
  seq: positiveInteger,
  text: v.string(),
  createdAt: v.string(),
})
/**
 * Accepts anything unchecked. The fields still have to be listed, because `v.object` drops keys
 * that it doesn't name.
 */
const asReceived = v.optional(v.unknown())

/**
 * The transform lets readers find the event id in the chat alone: if the chat has none or a blank
 * one and the message says `e1`, the chat gets `e1`. If both lack it, it stays null.
 */
const deliverySchema = v.pipe(
  v.object({
    voiceMessage: voiceMessageSchema,
    chat: v.object({
      reply: readAs((value) => (typeof value === 'string' ? value : '')),
      replyItems: v.optional(v.array(wholeReplySchema)),
      replySeq: numberOrNull,
      lastSeq: numberOrNull,
      messageSeq: numberOrNull,
      materialCount: asReceived,
      readAloudRef: lenient(readAloudRefSchema),
      materialAssessment: asReceived,
      storyCards: asReceived,
      storyCardDecision: asReceived,
      userMessageEventId: trimmedOrNull,
      billingOperationId: textOrNull,
      billingState: textOrNull,
      creationAnswerState: v.optional(creationAnswerStateSchema),
      creationDeliveryState: v.optional(creationDeliveryStateSchema),
    }),
    replayed: trueOnly,
  }),
  v.transform(({ voiceMessage, chat, replayed }) => ({
    voiceMessage,
    chat: { ...chat, userMessageEventId: chat.userMessageEventId ?? voiceMessage.userMessageEventId },
    replayed,
  })),
)
type WholeDelivery = v.InferOutput<typeof deliverySchema>

/** The receipt of a message that is in the chat now, with the chat's reply. One that was found later has no reply yet. */
export interface VoiceDeliveryResult extends Omit<WholeDelivery, 'chat'> {
  /**
   * Beyond these three fields a reader must expect undefined, even where the schema itself would
   * have put null, as for `replySeq`.
   */
  chat: Partial<WholeDelivery['chat']> & Pick<WholeDelivery['chat'], 'reply' | 'messageSeq' | 'userMessageEventId'>
}

export const decodeVoiceDeliveryResult = (value: unknown): VoiceDeliveryResult | null =>
  decodeOrNull(deliverySchema, value)

/** What sending a message costs. */
export const voiceMessageQuoteSchema = v.object({
  reservedPoints: numberOrNull,
  policyVersion: numberOrNull,
  executable: v.boolean(),
})
/**
 * Unreadable points or an unreadable version become null, but a quote without a boolean
 * `executable` is refused.
 */
export type VoiceMessageQuote = v.InferOutput<typeof voiceMessageQuoteSchema>
