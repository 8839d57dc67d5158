import type { DeliveryReceipt } from '../../creation-delivery-decode'
import type { PendingVoiceTurn } from '../../messages/pending-voice-turns'
import type { RequestRunner } from '../../requests/request-runner'
import type { VoiceMessageApi } from '../delivery/voice-message-api'
import type { VoiceDeliveryResult } from '../delivery/voice-message-records'
import type { VoiceOutboxEntry, VoiceOutboxStage } from '../outbox/voice-outbox-entry'
import type { Waveform } from '../waveform'

/** What a take was recorded for. It is fixed when the recording starts, and sent with the sound. */
export interface VoiceCaptureIdentity {
  ownerId: string
  chatId: string
  clientRequestId: string
  voiceMessageId: string
  streamSessionId: string
  uploadSessionId?: string
  waveform?: Waveform
  review?: VoiceOutboxEntry['review']
  creationDeliveryRef?: DeliveryReceipt
  /** To add to the phone's time, for the server's. */
  displayClockOffsetMs?: number
}

export interface RecordedVoiceSegment {
  filePath: string
  filename: string
  mimeType: string
  durationMs: number
  /** When the recording ended, in epoch milliseconds; now when absent. */
  recordedAt?: number
  review?: VoiceOutboxEntry['review']
  /** The question that this answers. */
  creationDeliveryRef?: DeliveryReceipt
  /** Only recorders that stream while they record give one. */
  capture?: VoiceCaptureIdentity
}

export interface VoiceUploadOptions {
  /** The voice message. */
  recordingId: string
  /** The upload has a minute from then, in epoch milliseconds. */
  stoppedAt: number
  /** An upload to go on with. */
  previousSessionId: string | null
  /** An upload that has expired is begun anew. */
  allowExpiredSessionReplacement?: boolean
  /** Call it as soon as the session is known. What it throws must end the upload. */
  onUploadSessionId(sessionId: string): void
}

/** What sending needs from the page. A guard that is absent counts as true. */
export interface VoiceSendContext {
  identity: { newClientRequestId(): string; newVoiceMessageId(): string }
  /** False: refused, and nothing has changed. */
  store: { write(userId: string, entry: VoiceOutboxEntry): boolean }
  delivery: Pick<VoiceMessageApi, 'sendVoiceMessage'> & Partial<VoiceMessageApi>
  /** Gives the media that the recording has become. */
  upload(segment: RecordedVoiceSegment, options: VoiceUploadOptions): Promise<string>
  /** Gives the path under which the recording outlives a restart; an empty text when it can't be kept. */
  persistRecording(segment: RecordedVoiceSegment): Promise<string>
  releaseRecording?(path: string): Promise<void>
  /** With it, a message is sent first and its sound follows. */
  archive?: { enqueue(entry: VoiceOutboxEntry): boolean; wake(): void }
  requests?: RequestRunner
  readSignal?: AbortSignal
  /** Whether page, account and chat are still those that the sending began under. */
  isActive?(): boolean
  /** Whether the user has said or written nothing else since. */
  isForeground?(): boolean
  /** Where the talk is by now. `takeBack` makes sure that nothing can arrive any more; false when the server has it. */
  talk?: { chatId: string; takeBack(voiceMessageId: string): Promise<boolean> }
  /** The last message that the chat showed when the sending began. */
  historyAfterSeq?: number
  onProgress?(stage: VoiceOutboxStage, entry: VoiceOutboxEntry): unknown
  onReceiptPersisted?(entry: VoiceOutboxEntry): unknown
  onDispatch?(command: { userId: string; chatId: string; clientRequestId: string }): unknown
}

export interface VoiceSendOrder {
  userId: string
  chatId: string
  segment: RecordedVoiceSegment
  /** An entry whose sending was cut off. Only its state is asked for: it isn't sent again. */
  resume?: VoiceOutboxEntry
}

interface VoiceSendIds {
  /** Empty when nothing was stored. */
  clientRequestId: string
  voiceMessageId: string
  attemptId?: string
}

/** The message is in the chat. */
export interface VoiceSent extends VoiceSendIds {
  ok: true
  result: VoiceDeliveryResult
}

export interface VoiceNotSent extends VoiceSendIds {
  ok: false
  /** The entry stays for the recovery, and there is nothing to tell the user yet. */
  pending: boolean
  pendingState?: 'processing' | 'unknown'
  reason: 'not-authenticated' | 'not-persisted' | 'upload-failed' | 'voice-message-failed'
  /** For the user. */
  message: string
}

export type VoiceSendResult = VoiceSent | VoiceNotSent

export type VoiceDiscardResult = { ok: true } | { ok: false; message?: string }

export interface VoiceReadContext {
  signal: AbortSignal
  isCurrent(): boolean
}

export interface RecoveredVoiceContext extends VoiceReadContext {
  userMessageEventId?: string
  /** Tells that the chat shows the message and its reply. False: the entry has moved on. */
  acknowledgePresented(userMessageEventId: string): boolean
}

export interface HistoryReadOutcome {
  historyReadSucceeded?: boolean
  /** Entries that stay, although the history shows them. */
  preserveClientRequestIds?: readonly string[]
}

export interface PendingVoiceRecoveryOptions {
  requests?: RequestRunner
  /** Grows whenever the page begins anew. */
  currentEpoch(): number
  principalUserId(): string | null | undefined
  readEntries(): readonly PendingVoiceTurn[]
  setEntries(turns: PendingVoiceTurn[]): void
  /** The entries to show. It may throw. */
  readOutbox(userId: string): VoiceOutboxEntry[]
  /** Asks what has become of an entry. */
  recover(userId: string, entry: VoiceOutboxEntry, context: VoiceReadContext): Promise<VoiceSendResult>
  /** Reads the chat's history once a message has arrived. */
  onRecovered?(result: VoiceSent | undefined, context: RecoveredVoiceContext): Promise<HistoryReadOutcome | undefined>
  notify(message: string): void
  /** The voice messages that the history shows with all their replies; null while it isn't ready. */
  historyVoiceEventIds(): readonly string[] | null
  recoveryTimeoutMs?: number
  observationWindowMs?: number
}

/** Brings every message of the outbox to its end. It never sends anything itself. */
export interface PendingVoiceRecovery {
  observeOutcome(result: VoiceSendResult): void
  /** Gives the entry to begin with, if any waits. */
  arm(): VoiceOutboxEntry | undefined
  /** Shows the outbox as it is now. */
  sync(): void
  acknowledgePresented(): void
  /** Asks for one entry, or for all of them. */
  resume(options?: { clientRequestId?: string; background?: boolean }): Promise<void>
  /** Goes on asking until nothing is undecided. */
  watch(): void
  settle(options?: { preserveClientRequestIds?: readonly string[] }): void
  interrupt(): void
}
