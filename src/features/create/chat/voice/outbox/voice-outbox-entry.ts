/*
 * Describes the stored form of a voice message on its way to the chat, and tells whether an
 * unknown value has that form. The type of an entry comes from the schema, with the sending notes
 * added for the compiler alone. Since the guard only answers yes or no, the notes stay on a value
 * that passes, whatever they hold.
 */
import * as v from 'valibot'
import { filled, nonEmpty, wholeNumber } from '@/lib/decode'
import { decodeCreationAnswerState, type CreationAnswerState } from '../../creation-answer-decode'
import {
  decodeCreationDeliveryState,
  deliveryReceiptSchema,
  type CreationDeliveryState,
} from '../../creation-delivery-decode'
import { waveformSchema } from '../waveform'

export const VOICE_OUTBOX_STAGES = [
  'recorded',
  'uploading',
  'media-ready',
  'delivering',
  'awaiting-history',
  'failed',
] as const
export type VoiceOutboxStage = (typeof VOICE_OUTBOX_STAGES)[number]

/**
 * Plain `v.number()` refuses NaN but lets Infinity through, so times, durations and counts need
 * this second step.
 */
const finite = v.pipe(v.number(), v.finite())

/**
 * The closing check ties an input ticket to the current attempt: `retryAttemptId`, or
 * `clientRequestId` while there is none. With `r1` as the request and `r2` as the retry, a ticket
 * for `r1` makes the whole entry invalid. Code that sets a new `retryAttemptId` must therefore
 * replace or clear the ticket in the same write.
 */
const entrySchema = v.pipe(
  v.object({
    /** Names the entry, and the first attempt to send it. */
    clientRequestId: nonEmpty,
    voiceMessageId: nonEmpty,
    chatId: nonEmpty,
    stage: v.picklist(VOICE_OUTBOX_STAGES),
    filePath: nonEmpty,
    filename: v.string(),
    mimeType: v.string(),
    durationMs: v.pipe(finite, v.gtValue(0)),
    recordedAt: finite,
    updatedAt: finite,
    attempts: v.pipe(finite, v.minValue(0)),
    deliveryRevision: v.optional(wholeNumber),
    dispatchAttempted: v.optional(v.boolean()),
    retryAttemptId: v.optional(filled),
    inputTicket: v.optional(v.object({ attemptId: v.string() })),
    streamSessionId: v.optional(v.pipe(v.string(), v.maxLength(128))),
    waveform: v.optional(waveformSchema),
    creationDeliveryRef: v.optional(deliveryReceiptSchema),
    creationAnswerState: v.optional(
      v.custom<CreationAnswerState>((state) => decodeCreationAnswerState(state) !== null),
    ),
    creationDeliveryState: v.optional(
      v.custom<CreationDeliveryState>((state) => decodeCreationDeliveryState(state) !== null),
    ),
  }),
  v.check(
    ({ inputTicket, retryAttemptId, clientRequestId }) =>
      !inputTicket || inputTicket.attemptId === (retryAttemptId ?? clientRequestId),
  ),
)

/** A recorded message until the chat's history shows it. */
export type VoiceOutboxEntry = v.InferOutput<typeof entrySchema> & SendingNotes

/** What the sending notes for itself. It travels with the entry unchecked. */
interface SendingNotes {
  waveformState?: 'pending' | 'ready' | 'failed' | 'absent'
  deliveryMode?: string
  uploadSessionId?: string
  mediaId?: string
  deliveryProgress?: 'processing' | 'agent-processing' | 'unknown'
  /** When the latest attempt went to the server, in epoch milliseconds. */
  dispatchedAt?: number
  replyPresentation?: 'pending' | 'failed'
  transcript?: string
  /**
   * Pruning looks for this id among the event ids of the history; without it an entry isn't
   * matched to a shown message.
   */
  userMessageEventId?: string
  failureCode?: string
  failureStage?: string
  failureReason?: string
  failureConfirmed?: boolean
  retryAllowed?: boolean
  discardAllowed?: boolean
  historyAfterSeq?: number
  displayTimestamp?: number
  review?: { snapshot?: Record<string, unknown>; commandRequestId?: string }
  /**
   * An entry with a `review` is pruned only once this is true.
   */
  reviewIntentHandedOff?: boolean
}

export const isVoiceOutboxEntry = (value: unknown): value is VoiceOutboxEntry => v.is(entrySchema, value)
