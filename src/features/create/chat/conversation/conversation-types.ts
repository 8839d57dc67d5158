import type { ComputedRef, Ref } from 'vue'
import type { PointsShortfall } from '../../billing/points-shortfall'
import type { ChatRecord, HistoryItem, ChatMessagePage, ReadAloudRef, StoryCard, TurnResult } from '../api/chat-records'
import type { CreationChatApi, DeliveryRead } from '../api/creation-chat-api'
import type { DeliveryReceipt } from '../creation-delivery-decode'
import type { ChatCreationTask } from '../history/creation-task'
import type { InterviewExport } from '../history/interview-export'
import type { WritingProposalRef } from '../history/proposal-ref'
import type { ChatDisplayMessage, ReadAloudTarget } from '../messages/display-message'
import type { ChatPointer } from '../records/chat-pointer'
import type { ChatSelection, ChatWindowScope } from '../records/chat-window-scope'
import type { MessageIdentity, PendingDiscussion } from '../records/pending-discussions'
import type { PendingLoopAnswer } from '../records/pending-loop-answers'
import type { PendingTurn } from '../records/pending-turns'
import type { RequestRunner } from '../requests/request-runner'
import type { SpeechEvent } from '../stream/reply-stream-types'

/** What the conversation asks of the server. Previews and tests bring their own; what is optional there may be missing. */
export type ConversationApi = Pick<
  CreationChatApi,
  | 'ensureChat'
  | 'fetchChat'
  | 'fetchMessages'
  | 'startStream'
  | 'openStream'
  | 'fetchMessageRequest'
  | 'fetchInputIntents'
  | 'reserveInputIntent'
  | 'cancelReservedInput'
  | 'prepareStream'
  | 'fetchCreationDeliveries'
>

/** A message has its answer, or can't get one any more. */
export interface TurnEnd {
  messageId: string
  medium: 'text' | 'voice'
  chatId: string
  outcome: 'answered' | 'failed'
  /** What reply or receipt says about stories, answers and points. Absent when the end was found later. */
  result?: Partial<TurnResult>
  /** Whether the same person still has the same chat open. */
  isCurrent(): boolean
}

export type TellTurnEnd = (end: Omit<TurnEnd, 'isCurrent'>) => void

export interface CreateChatConversationOptions {
  delivery: ConversationApi
  /** Tells who owns the chats. Fails when nobody can say. */
  principalKeyResolver: () => Promise<string>
  /** Share the page's, so that all its reads keep to the same few background slots. */
  requests?: RequestRunner
  windowScope?: ChatWindowScope
  /** History that was asked for under one key is dropped under another. */
  historySessionScope?: () => string | null | undefined
  /** While true, the newest messages are shown before the restore is through. */
  presentRecentBeforePrefix?: () => boolean
  /** Rows to show when there is no chat to open. */
  historySource?: (owner: string) => Promise<ChatDisplayMessage[]>
  /** Makes the row of a history item that isn't a plain text. */
  mapHistoryItem?: (item: HistoryItem) => ChatDisplayMessage | null
  /** Somebody speaks, or waits for the reply to what they have said. They aren't led to another chat meanwhile. */
  isSpeaking?: () => boolean
  autoRead?: ConversationAutoRead
  onCreationTask?: (task: ChatCreationTask, context: CreationTaskContext) => void
  /** Null when a chat is left. */
  onAssessment?: (assessment: unknown) => void
  onRecoverySettled?: (turn: RecoveredTurn) => void
  onTurnEnd?: (end: TurnEnd) => void
  onLoopAnswerIdentity?: (answer: IdentifiedLoopAnswer) => void
  onCreationMessageIdentity?: (discussion: IdentifiedDiscussion) => void
  /** The creation chat can't be reached at all. */
  onUnavailable?: () => void
}

export interface AutoReadRequest {
  /** The reply shall be read aloud. */
  autoRead: boolean
  /** Give it back with everything that belongs to this request. */
  generation: number
  /** The app fetches the sound itself; the reply's stream brings none. */
  deferAudio?: boolean
}

export interface ConversationAutoRead {
  captureRequest(): AutoReadRequest
  expectTurn(seq: number, generation: number): void
  expectRef(target: ReadAloudRef, generation: number): void
  onReady(event: SpeechEvent, generation: number): void
  onError(event: SpeechEvent, generation: number): void
  interrupt(reason: AutoReadInterruption): void
}
export type AutoReadInterruption = 'send' | 'voice-start' | InterruptReason
export type InterruptReason = 'stream-interrupt' | 'page-hide' | 'dispose'

export interface CreationTaskContext {
  chatId: string
  /** The turn that has brought it. */
  requestId?: string
  /** False for restored history and for other chats. */
  live: boolean
}

/** A turn that has ended while nobody was looking. */
export interface RecoveredTurn {
  chatClientRequestId: string
  chatId: string
  creationStoryId?: string
  isCurrent(): boolean
}

/** Lets other modules write on behalf of one input, until the next one begins. */
export interface WriteLease {
  readonly ownerId: string
  /** Empty when no chat is open. */
  readonly chatId: string
  readonly inputToken: number
  isCurrent(): boolean
}

interface IdentifiedInput {
  identity: MessageIdentity
  sessionId?: string
  inputTicket?: { attemptId?: string }
  writeLease?: WriteLease
}
export type LoopAnswerRef = Pick<PendingLoopAnswer, 'loopId' | 'questionId' | 'clientRequestId'>
export interface IdentifiedLoopAnswer extends IdentifiedInput {
  intent: LoopAnswerRef & { answerText: string }
}
export interface IdentifiedDiscussion extends IdentifiedInput {
  intent: PendingDiscussion
  text: string
  creationStage: PendingDiscussion['stage']
}

export type RestoreState = 'idle' | 'loading' | 'ready' | 'failed'
/** A restore that something newer has overtaken has changed nothing more. */
export type RestoreOutcome = 'applied' | 'superseded'

export interface RestoreOptions {
  /** What the window showed when the restore was asked for. */
  selection?: ChatSelection
  /** Without a pointer, the window goes on with a conversation that has no chat yet. */
  onChatResolved?: (pointer: ChatPointer | null, selection: ChatSelection | undefined) => void
  isSessionCurrent?: () => boolean
  /** May answer the first read of the history from a cache. */
  readHistory?: (
    owner: string,
    chat: ChatRecord,
    read: (signal?: AbortSignal) => Promise<ChatMessagePage>,
  ) => Promise<ChatMessagePage>
}

/** What can be read of a chat while it is still being restored. */
export interface ReadableHistory {
  chatId: string
  activePreset?: string
  hasOlder?: boolean
  /** Absent once the restore is through: then the conversation's own rows are the ones to show. */
  rows?: ChatDisplayMessage[]
}

export type DeliveryRestore = {
  chatId: string
  status: 'found' | 'absent' | 'unknown' | 'unavailable'
  deliveryIds: string[]
  focusStoryId?: string | null
}

export interface PointsRequirement {
  requirement: PointsShortfall
  /** The turn that the points are missing for. */
  requestId?: string
}

export interface SendOptions {
  /** A turn of `preparePendingTurn` that may go now. */
  admission?: PendingTurn
  /** The input that this text belongs to; without it the send begins a new one. */
  foregroundToken?: number
  logicalMessageId?: string
  /** The unsent turn that this one replaces. */
  retiredRequestId?: string
  creationDeliveryRef?: DeliveryReceipt
  /** For an answer that is sent again: says whether its question was seen. If it wasn't, the answer stays unsent. */
  wasQuestionSeen?: () => Promise<boolean>
  nativeWritingRetryOf?: string
  architectInvitationId?: string
  loopAnswer?: LoopAnswerRef
  creationStage?: string
  creationDiscussion?: PendingTurn['creationDiscussion']
  /** Called after the reply is complete. */
  onSettled?: () => unknown
}

/** What somebody was about to send when the points ran out. */
export interface ResendReference {
  kind: string
  ownerId: string
  chatId?: string
  requestId?: string
}

/** "background" and "prefetch" only serve the first page of an older chat. */
export type LoadOlderMode = 'background' | 'prefetch'

type Observable<T> = Readonly<Ref<T>>

export interface ConversationValues {
  /** The rows of the open chat. The page may put other records into the list, such as a voice message that has changed. */
  readonly messages: Ref<readonly ChatDisplayMessage[]>
  readonly readableHistory: ComputedRef<ReadableHistory | null>
  /** Read-only rows of the chats that this one continues. */
  readonly historyPrefixMessages: Observable<readonly ChatDisplayMessage[]>
  readonly deferredHistoryPrefix: Observable<boolean>
  readonly historyPrefixHasOlder: Observable<boolean>
  readonly hasOlder: Observable<boolean>
  readonly loadingOlder: Observable<boolean>
  readonly olderError: Observable<string | null>
  readonly creationDeliveryRestore: Observable<DeliveryRestore | null>

  /** The page is moving to the chat in which the story is written. */
  readonly foregroundAdopting: Observable<boolean>
  /** That chat is being prepared; nothing can be sent meanwhile. */
  readonly foregroundPreparing: Observable<boolean>
  readonly creationTask: Observable<ChatCreationTask | null>

  /** Empty until the server has named one. */
  readonly activePreset: Observable<string>
  readonly mayBeInterview: Observable<boolean>
  readonly interviewPresetVersion: Observable<string>
  readonly assetCuratorAvailable: Observable<boolean>
  readonly m2Available: Observable<boolean | null>
  readonly assetProgressComplete: Observable<boolean>
  readonly planProgressComplete: Observable<boolean>
  readonly m1Export: Observable<InterviewExport | null>
  readonly pointsRequirement: Observable<PointsRequirement | null>
  readonly storyCreateQuota: Observable<unknown>

  /** Grows with every send. */
  readonly sendRevision: Observable<number>
  readonly hasLocalInput: Observable<boolean>
  readonly isAIThinking: Observable<boolean>
  readonly isBackendTurnPending: Observable<boolean>
  readonly turnRecoveryState: Observable<'idle' | 'confirming' | 'failed'>

  readonly restoreState: Observable<RestoreState>
  readonly principalUserId: Observable<string>
  /** The chat that the user knows; the conversation may go on in another one. */
  readonly publicChatId: Observable<string | null>
  /** Only the last chat of the talk. Whether something belongs here, `isInTalk` tells. */
  readonly currentChatId: Observable<string | null>
  /** The chat whose rows are shown before the server has told anything. */
  readonly awaitedChat: Observable<{ ownerId: string; chatId: string } | null>
  readonly currentConversationId: Observable<string | null>
  readonly previousChatId: Observable<string | null>
  /** Where the composer's draft is kept while there is no chat. */
  readonly defaultDraftKey: string
  readonly defaultDraftResolution: Observable<{ ownerId: string; key: string; chatId: string } | null>
}

export interface ConversationOperations {
  /** Rejects with the failure when the chat can't be read. */
  restore(options?: RestoreOptions): Promise<RestoreOutcome>
  resumeChat(chatId: string): Promise<RestoreOutcome>
  createIndependentChat(): Promise<RestoreOutcome>
  /** Shows rows of an earlier visit, and what this phone has of the chat besides, until the first restore. False after that. */
  seed(rows: readonly ChatDisplayMessage[], ownerId: string, publicChatId: string): boolean
  /** Nobody may see any more whose chats these were. What was never sent stays on the phone for its owner. */
  leaveOwner(): void
  dispose(): void
  /** Raised by everything that overtakes a running restore. */
  currentRestoreVersion(): number
  /** Whether a chat is the open one, or one that its talk has come through. */
  isInTalk(chatId: string | null | undefined): boolean

  /** True when the server has the message and the send still matters. */
  send(text: string, options?: SendOptions): Promise<boolean>
  /** Keeps and shows a turn that is sent later, as the `admission` of a send. */
  preparePendingTurn(text: string, creationDeliveryRef?: DeliveryReceipt): Promise<PendingTurn | null>
  /** The same options twice are the same input. */
  beginInputIntent(options?: object): number
  isInputIntentSelected(token: number): boolean
  isInputIntentCurrent(token: number): boolean
  currentInputToken(): number
  withInputDeadline<T>(token: number, operation: () => Promise<T>, fallback: T): Promise<T>
  ensureInputChat(token: number): Promise<ChatPointer>
  createWriteLease(token: number): WriteLease
  noteInputDispatch(input: { ownerId: string; chatId: string; requestId: string; inputToken: number }): void
  noteSent(): void
  hasUnsentTextForInput(token: number): boolean
  /** Whether a turn may have reached the server. */
  submissionFor(clientRequestId: string): boolean
  interruptStream(reason?: InterruptReason): void
  interruptAutoRead(): void
  /**
   * Makes sure that no attempt to send a spoken message can arrive any more, in any chat of the talk. False when the server has
   * taken one. Rejects when nobody can say.
   */
  takeBackVoice(voiceMessageId: string): Promise<boolean>
  /** Typed messages tell it themselves. */
  tellTurnEnd: TellTurnEnd

  isForegroundWritingProposal(proposal: WritingProposalRef): boolean
  /** Gives the call that ends the subscription. */
  onSentMessageIdentity(messageId: string, callback: (identity: MessageIdentity) => void): () => void
  awaitSentMessageIdentity(messageId: string, timeoutMs?: number): Promise<MessageIdentity | null>
  takeInitialAutoReadTarget(): ReadAloudTarget | null

  retryPendingTurn(clientRequestId?: string): void
  /** `confirmRendered` says whether the question that the turn answers is on the screen. */
  resendPendingTurn(
    clientRequestId: string,
    confirmRendered?: (chatId: string, deliveryId: string) => Promise<boolean>,
    reference?: ResendReference,
  ): Promise<boolean>
  checkOutgoingText(clientRequestId: string, resend: (clientRequestId: string) => unknown): Promise<void>

  clearPointsRequirement(): void
  rememberM1Export(value: unknown): void
  refreshPendingVoicePreset(): Promise<boolean>

  refreshLatest(options?: {
    /** One message with its replies; true once it has one. */
    userMessageEventId?: string
    /** The chat of the talk that has heard it, if that isn't the open one. */
    chatId?: string
    writingActionsOnly?: boolean
    signal?: AbortSignal
  }): Promise<boolean>
  /** Asks again which story the open chat is about, and which questions are open in it. */
  refreshDeliveries(): Promise<void>
  loadOlder(mode?: LoadOlderMode, mayPresent?: () => boolean, isStillWanted?: () => boolean): Promise<boolean>
  applyCreationDeliveryRead(chatId: string, read: DeliveryRead): boolean
  captureStoryCardProjectionToken(): number
  restoreStoryCards(
    cards: readonly StoryCard[] | undefined,
    token: number,
    decision?: TurnResult['storyCardDecision'],
    quota?: unknown,
  ): boolean
}

/** The conversation of a chat page. */
export interface CreateChatConversation extends ConversationValues, ConversationOperations {}
