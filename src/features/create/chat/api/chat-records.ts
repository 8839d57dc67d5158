import * as v from 'valibot'
import { decode, filled, lenient, lenientOrNull, readableEntries, textIfGiven, textOrEmpty } from '@/lib/decode'
import { isObjectRecord } from '@/lib/object-record'
import { creationAnswerStateSchema } from '../creation-answer-decode'
import { creationDeliveryStateSchema } from '../creation-delivery-decode'

// What the creation service says about chats. Only what makes a record usable is insisted on: everything else is read
// when it can be, because a chat that opens without a detail is better than one that doesn't open. Members of type
// `unknown` have a decoder of their own, which tells "not sent" from "not readable".

const flag = lenient(v.boolean())
const wholeNumber = v.pipe(v.number(), v.safeInteger())
const number = lenient(wholeNumber)
const plainRecord = lenient(v.record(v.string(), v.unknown()))
const asSent = v.optional(v.unknown())

/** What a message can be read aloud by. */
export const readAloudRefSchema = v.variant('kind', [
  v.object({ kind: v.literal('welcome'), welcomeId: filled }),
  v.object({ kind: v.literal('message'), seq: v.pipe(wholeNumber, v.minValue(1)) }),
  v.object({ kind: v.literal('turn'), seq: v.pipe(wholeNumber, v.minValue(1)) }),
  v.object({ kind: v.literal('creation_delivery'), deliveryId: filled }),
])
export type ReadAloudRef = v.InferOutput<typeof readAloudRefSchema>

/** How far a chat is. Chats, history pages, receipts and finished turns all may carry it. */
const chatStateFields = {
  activePreset: textIfGiven,
  interviewPresetVersion: textIfGiven,
  assetCuratorAvailable: flag,
  m2Available: flag,
  assetProgress: lenient(v.object({ complete: flag })),
  planProgress: lenient(v.object({ complete: flag })),
  m1Export: asSent,
  /** Null says that no points are missing; absent says nothing. */
  billingRequired: asSent,
  creationTask: asSent,
}
const chatStateSchema = v.object(chatStateFields)
export type ChatState = v.InferOutput<typeof chatStateSchema>

const chatIdentityFields = {
  chatId: filled,
  rootChatId: textIfGiven,
  conversationId: lenientOrNull(v.string()),
  lastSeq: v.fallback(v.optional(wholeNumber, 0), 0),
}

/** The chat in which the conversation goes on. */
const foregroundChat = lenient(v.object({ ...chatIdentityFields, ...chatStateFields }))
export type ForegroundChat = NonNullable<v.InferOutput<typeof foregroundChat>>

/** The older chat that a chat continues, and up to which of its messages. */
const historyPrefix = lenient(v.nullable(v.object({ chatId: filled, throughSeq: v.number() })))

const chatSchema = v.object({
  ...chatIdentityFields,
  ...chatStateFields,
  historyPrefix,
  historyPrefixError: textIfGiven,
  foregroundChat,
  welcomeMessage: asSent,
})
export type ChatRecord = v.InferOutput<typeof chatSchema>
export const decodeChat = (value: unknown): ChatRecord => decode(chatSchema, value)

const messageSource = lenient(
  v.looseObject({ sessionId: textIfGiven, messageSeq: number, userMessageEventId: textIfGiven, presetId: textIfGiven }),
)
export type MessageSource = NonNullable<v.InferOutput<typeof messageSource>>

const replyFields = {
  role: v.picklist(['user', 'assistant']),
  text: textOrEmpty,
  seq: v.number(),
  createdAt: textOrEmpty,
  replyToUserMessageEventId: textIfGiven,
  readAloudRef: lenient(readAloudRefSchema),
  assetPresentation: plainRecord,
  source: messageSource,
  nativeWritingProposalRef: asSent,
}

const historyItemSchema = v.object({
  ...replyFields,
  kind: textIfGiven,
  clientRequestId: textIfGiven,
  userMessageEventId: textIfGiven,
  inputAttemptId: textIfGiven,
  creationDeliveryState: lenient(creationDeliveryStateSchema),
  creationAnswerState: lenient(creationAnswerStateSchema),
  voice: asSent,
})
/** One message of the chat's history. */
export type HistoryItem = v.InferOutput<typeof historyItemSchema>

const messagePageSchema = v.object({
  ...chatStateFields,
  items: readableEntries(historyItemSchema),
  lastSeq: v.fallback(v.optional(wholeNumber, 0), 0),
  hasOlder: flag,
  nextBeforeSeq: lenient(v.nullable(v.number())),
  hasMore: flag,
  foregroundChat,
  historyPrefix,
  welcomeMessage: asSent,
  writingApprovalActions: asSent,
  materialAssessment: asSent,
  /** A turn that still waits for material, which this phone may not know of. */
  pendingAssetRequest: lenient(
    v.object({
      status: textIfGiven,
      clientRequestId: textIfGiven,
      text: textIfGiven,
      afterSeq: number,
      createdAt: textOrEmpty,
    }),
  ),
})
export type ChatMessagePage = v.InferOutput<typeof messagePageSchema>
export const decodeChatMessagePage = (value: unknown): ChatMessagePage => decode(messagePageSchema, value)

export const replyItemSchema = v.object(replyFields)
export type ReplyItem = v.InferOutput<typeof replyItemSchema>

const storyCardSchema = v.looseObject({ storyId: filled, revision: asSent, updatedAt: textIfGiven })
export type StoryCard = v.InferOutput<typeof storyCardSchema> & { presentationKind?: 'new' | 'updated' }

const turnResultSchema = v.object({
  ...chatStateFields,
  reply: textOrEmpty,
  replySeq: number,
  /** Present also when the turn has no reply of its own; then it is empty. */
  replyItems: lenient(readableEntries(replyItemSchema)),
  readAloudRef: lenient(readAloudRefSchema),
  lastSeq: number,
  userMessageEventId: textIfGiven,
  messageSeq: number,
  publicMessageSeq: number,
  publicChatId: textIfGiven,
  sessionId: textIfGiven,
  mode: textIfGiven,
  foregroundChat,
  materialCount: asSent,
  materialAssessment: asSent,
  storyCards: lenient(readableEntries(storyCardSchema)),
  storyCardDecision: lenient(v.looseObject({ type: textIfGiven, storyId: textIfGiven })),
  storyCreateQuota: asSent,
  creationDeliveryState: lenient(creationDeliveryStateSchema),
  creationAnswerState: lenient(creationAnswerStateSchema),
  nativeWritingProposalRef: asSent,
  billingOperationId: textIfGiven,
  billingState: textIfGiven,
})
/** What a turn has come to: the end of its reply stream, or the receipt that the server keeps. */
export type TurnResult = v.InferOutput<typeof turnResultSchema>
export const decodeTurnResult = (value: unknown): TurnResult =>
  decode(turnResultSchema, isObjectRecord(value) ? value : {})

const messageRequestSchema = v.object({
  ...chatStateFields,
  found: flag,
  accepted: flag,
  status: textIfGiven,
  inputState: textIfGiven,
  outcome: textIfGiven,
  turnComplete: flag,
  executionStarted: flag,
  error: textIfGiven,
  retryAllowed: flag,
  retryBlockedReason: textIfGiven,
  view: textIfGiven,
  admittedRequestId: textIfGiven,
  foregroundChat,
  receipt: lenient(turnResultSchema),
})
/** What became of a turn after it was posted. */
export type MessageRequest = v.InferOutput<typeof messageRequestSchema>
export const decodeMessageRequest = (value: unknown): MessageRequest => decode(messageRequestSchema, value)

const startedTurnSchema = v.object({
  ...chatStateFields,
  streamPath: textOrEmpty,
  afterSeq: v.fallback(v.optional(wholeNumber, 0), 0),
  status: textIfGiven,
  foregroundChat,
})
/** Where the reply to a posted turn can be read. */
export type StartedTurn = v.InferOutput<typeof startedTurnSchema>
export const decodeStartedTurn = (value: unknown): StartedTurn => decode(startedTurnSchema, value)

const reservedInputSchema = v.object({ attemptId: textIfGiven, chatId: textIfGiven, logicalMessageId: textIfGiven })
export type ReservedInput = v.InferOutput<typeof reservedInputSchema>
export const decodeReservedInput = (value: unknown): ReservedInput => decode(reservedInputSchema, value)

const cancelledInputSchema = v.object({ attemptId: textIfGiven, chatId: textIfGiven, state: textIfGiven })
export type CancelledInput = v.InferOutput<typeof cancelledInputSchema>
export const decodeCancelledInput = (value: unknown): CancelledInput => decode(cancelledInputSchema, value)

const inputIntentSchema = v.object({
  chatId: filled,
  medium: textIfGiven,
  logicalMessageId: filled,
  attemptId: filled,
  executionState: textIfGiven,
  state: textIfGiven,
  draftText: textOrEmpty,
})
/** An input that the server has heard of, from this phone or another. */
export type InputIntent = v.InferOutput<typeof inputIntentSchema>

const inputIntentPageSchema = v.object({
  items: readableEntries(inputIntentSchema),
  hasMore: flag,
  nextBeforeSequence: lenient(v.nullable(v.number())),
})
export type InputIntentPage = v.InferOutput<typeof inputIntentPageSchema>
export const decodeInputIntentPage = (value: unknown): InputIntentPage => decode(inputIntentPageSchema, value)
