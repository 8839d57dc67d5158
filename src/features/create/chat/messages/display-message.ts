import type { HistoryItem, MessageSource, ReadAloudRef, ReplyItem, StoryCard } from '../api/chat-records'
import type { CreationAnswerState } from '../creation-answer-decode'
import type { CreationDelivery, CreationDeliveryItem, CreationDeliveryState } from '../creation-delivery-decode'
import type { WritingProposalRef } from '../history/proposal-ref'
import type { RichTextNode } from './chat-markdown'
import type { MaterialCount } from './material-count'
import type { VoiceBubble } from './voice-bubble'

/** One row of a creation chat. A row is never changed in place: each change puts a new record into the list. */
export interface ChatDisplayMessage {
  /** Unique within a list. */
  id: string
  role: 'user' | 'assistant'
  kind?: 'welcome'
  /** Empty in voice rows and in replies that are still awaited. */
  content: string
  /** In epoch milliseconds. */
  timestamp: number
  /** The message's place in its chat; absent until the server has stored it. */
  seq?: number
  clientRequestId?: string
  /** What the server calls the user's message. */
  userMessageEventId?: string
  /** A message that is sent again has one name and several attempts. */
  inputAttemptId?: string
  replyToUserMessageEventId?: string
  readAloudRef?: ReadAloudTarget
  /** Present when the content has markdown in it. */
  markdownNodes?: RichTextNode[]
  voice?: VoiceBubble
  /** How far the sending of a text is. */
  status?: TurnStatus
  /** A first, plain text, which the list shows in its own way while it is sent. */
  initialPlainText?: boolean

  showThinking?: boolean
  streamSteps?: StreamStep[]
  showStreamSteps?: boolean
  stepsCollapsed?: boolean
  replyItems?: ReplyItem[]

  storyCards?: StoryCard[]
  materialCount?: MaterialCount
  /** Keeps the line free until the material is counted. */
  materialCountReserved?: boolean
  assetNotice?: AssetNotice
  assetPresentation?: HistoryItem['assetPresentation']
  source?: MessageSource
  metadata?: MessageMetadata

  /** A row that only carries a delivery. It is folded into the reply that shows it. */
  creationDelivery?: CreationDelivery
  creationDeliveryState?: CreationDeliveryState
  creationAnswerState?: CreationAnswerState
  creationReplyDelivery?: BoundDelivery
  creationReplyDeliveries?: BoundDelivery[]
  /** The turn whose answer brought a notice and no reply. */
  creationAnswerNoticeRequestId?: string
  nativeWritingProposalRef?: WritingProposalRef
  writingApprovalAction?: WritingApprovalAction
}

/** What a row is read aloud by. Rows of other chats name theirs. */
export type ReadAloudTarget = ReadAloudRef & { chatId?: string }

export type TurnStatusKind = 'sending' | 'waiting' | 'not-sent' | 'failed' | 'unavailable'

/** What a user's text row says about its way to the server. */
export interface TurnStatus {
  kind: TurnStatusKind
  label: string
  requestId: string
  /** What a tap on the row does. */
  action?: 'resend' | 'reload'
  busy?: boolean
  /** Nobody knows yet whether the server has the message. */
  unconfirmedSend?: boolean
  errorCode?: string
  /** The reply row that answers it. */
  replyMessageId?: string
}

export interface StreamStep {
  type: 'tool_call'
  name: string
  status: 'running' | 'done'
}

/** A delivery together with what is known about the question that it asks. */
export type BoundDelivery = CreationDelivery &
  Partial<Pick<CreationDeliveryItem, 'sourceStatus' | 'questionActive' | 'replyBinding'>>

/** Something that a step has brought to the story. Its row is one line, which opens it. */
export interface AssetNotice {
  noticeId: string
  storyId: string
  stage: string
  chapterId?: string
}

export interface MessageMetadata {
  source?: 'contract_card_action'
  /** The predecessor chat that the row comes from. */
  historyChatId?: string
  historyReadOnly?: boolean
  errorCode?: string
  billingOperationId?: string | null
  billingState?: string
  /** What a card of the row needs. */
  [cardMember: string]: unknown
}

/** The receipt of a writing contract that the user has confirmed. */
export interface WritingApprovalAction {
  kind: 'native_writing_approved'
  sessionId: string
  receiptId: string
  storyId: string
  nativeHandoffId: string
  jobId: string
  taskId: string
  billingSequence: number
  createdAt: string
  text: string
}
