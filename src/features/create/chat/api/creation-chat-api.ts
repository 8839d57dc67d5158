import type { CreationProject } from '../../project/creation-project'
import type {
  CreationDelivery,
  CreationDeliveryItem,
  CreationDeliveryState,
  DeliveryReceipt,
  ReplyBinding,
} from '../creation-delivery-decode'
import type { CreationCommand } from '../records/pending-creation-commands'
import type { ChatStreamHandle, ChatStreamHandlers, ReplyStreamRequest } from '../stream/reply-stream-types'
import type {
  CancelledInput,
  ChatRecord,
  InputIntentPage,
  ChatMessagePage,
  MessageRequest,
  ReservedInput,
  StartedTurn,
} from './chat-records'
import type { CreationNotice } from './creation-notices'

/** What a turn may cost, fixed before its first post and sent again unchanged with every further one. */
export interface StreamRequestSnapshot {
  billingPolicyVersion: number | null
  maximumPoints: number | null
  idempotencyKey: string
}

export interface TurnRequest {
  chatId: string
  text: string
  clientRequestId: string
  /** Present when the input was reserved. */
  inputTicket?: { attemptId: string }
  /** The reply shall be spoken. */
  autoRead?: boolean
  creationDeliveryRef?: DeliveryReceipt
  architectInvitationId?: string
  nativeWritingRetryOf?: string
  requestSnapshot?: StreamRequestSnapshot
}

export interface MessageQuery {
  chatId: string
  /** With it, only this message and its replies are read. */
  userMessageEventId?: string
  direction?: 'forward' | 'backward'
  afterSeq?: number
  beforeSeq?: number
  limit?: number
  /** Asks the server to prove which stored message this request became. */
  pendingClientRequestId?: string
  signal?: AbortSignal
}

export interface EnsureChatRequest {
  operation?: 'new' | 'default' | 'resume'
  chatId?: string
  conversationId?: string | null
}

export interface CreationState {
  project: CreationProject | null
  notices: CreationNotice[]
}

export type CreationReceipt = { requestId: string } & (
  | { status: 'absent' }
  | { status: 'unknown'; message: string }
  | { status: 'found'; original: Record<string, unknown> }
)

export type CreationCommandOutcome =
  | { project: CreationProject; replayed?: boolean; notices?: CreationNotice[] }
  /** Nobody knows whether the command was carried out: read the state again. */
  | { status: 'commit_unknown'; message?: string }

export type DeliveryRead =
  | { status: 'absent' }
  | { status: 'unknown' | 'unavailable'; message: string }
  | ({ status: 'found' } & CreationDeliveryItem)

export type DeliveryFact = 'rendered' | 'playback_ended'
export type DeliveryFactOutcome =
  | { status: 'unknown' | 'unavailable'; message: string }
  | { status: 'accepted'; delivery: CreationDelivery; replayed: boolean }

export type LoopRefusal = 'rejected' | 'idempotency_key_conflict' | 'answered_by_other_device' | 'version_stale'
/** The server's record of the loop as it was sent, or why it took no command. */
export type LoopCommandOutcome = { status: LoopRefusal; message: string } | Record<string, unknown>

export type StoryGenerationReply =
  | { status: 'ready'; novelId?: string; alreadyImported: true }
  | { status: 'generating' }

/**
 * The one road of the creation chat to its server. Every operation throws: an `ApiClientError`, or an error whose message
 * is a code. Where `unknown` comes back, the caller decodes it. Previews and tests put records of their own in its place,
 * which may lack the optional members.
 */
export interface CreationChatApi {
  listChats?(query: { limit: number; cursor?: string; signal?: AbortSignal }): Promise<unknown>
  renameChat?(change: { chatId: string; title: string; signal?: AbortSignal }): Promise<unknown>
  ensureChat(request: EnsureChatRequest): Promise<ChatRecord>
  fetchChat(chatId: string): Promise<ChatRecord>
  fetchMessages(query: MessageQuery): Promise<ChatMessagePage>

  /** What became of a turn. `admissionOnly` asks no more than whether it was let in. */
  fetchMessageRequest?(query: {
    chatId: string
    clientRequestId: string
    admissionOnly?: boolean
    signal?: AbortSignal
  }): Promise<MessageRequest>
  reserveInputIntent?(intent: {
    chatId: string
    attemptId: string
    logicalMessageId: string
    medium: 'text'
    draftText: string
  }): Promise<ReservedInput>
  cancelReservedInput?(intent: { chatId: string; attemptId: string }): Promise<CancelledInput>
  fetchInputIntents?(query: { chatId: string; beforeSequence?: number }): Promise<InputIntentPage>

  /** Asks what the next turn may cost. The user is told of reserved points. */
  prepareStream?(request?: TurnRequest): Promise<StreamRequestSnapshot>
  /** For a turn that was saved without a snapshot. */
  prepareLegacyStreamRecovery?(turn: { clientRequestId: string }): Promise<StreamRequestSnapshot>
  startStream(request: TurnRequest): Promise<StartedTurn>
  openStream(request: ReplyStreamRequest, handlers: ChatStreamHandlers): ChatStreamHandle

  fetchStoryMeta(): Promise<unknown>
  assessMaterial(request: { clientRequestId: string; source?: string }): Promise<unknown>
  confirmStoryCard(request: {
    clientRequestId: string
    source?: string
    assessmentSnapshotHash: string
    reviewedCandidateHash?: string
  }): Promise<unknown>
  generateStory(request: { storyId: string; targetChars?: number; confirmLegacy?: boolean }): Promise<unknown>
  fetchGenerateTask(taskId: string): Promise<unknown>
  finishStoryGeneration(storyId: string, generationId: string): Promise<StoryGenerationReply>
  closeStory(storyId: string): Promise<unknown>

  fetchLoop(kind?: string): Promise<unknown>
  fetchLoopById(loopId: string): Promise<unknown>
  createLoop(body: Record<string, unknown>): Promise<unknown>
  runLoopCommand(command: { loopId: string } & Record<string, unknown>): Promise<LoopCommandOutcome>

  fetchCreationState?(storyId: string): Promise<CreationState>
  fetchCreationProject(storyId: string): Promise<CreationProject | null>
  /** Never fails. */
  fetchCreationReceipt?(storyId: string, requestId: string): Promise<CreationReceipt>
  /** A command that was given in the chat names the input that gave it. */
  runCreationCommand(request: {
    storyId: string
    command: CreationCommand & { inputTicket?: { attemptId?: string } }
  }): Promise<CreationCommandOutcome>

  fetchCreationDeliveries?(chatId: string): Promise<CreationDeliveryState>
  fetchCreationDelivery?(chatId: string, deliveryId: string): Promise<DeliveryRead>
  markAssetPresentationRendered?(shown: {
    chatId: string
    id: string
    replySeq: number
    replyHash: string
  }): Promise<unknown>
  markCreationDeliveryFact(fact: {
    chatId: string
    deliveryId: string
    fact: DeliveryFact
    replyRef: ReplyBinding
  }): Promise<DeliveryFactOutcome>
}
