/*
 * Keeps an outbox entry in step with one attempt to send it. A fresh recording is stored first and
 * an existing entry is taken as it is; both are then followed by a checkpoint that moves the entry
 * from stage to stage until it arrives or fails. The checkpoint is tied to the attempt id it finds
 * at the start, and it falls silent when that attempt is replaced, settled or detached.
 */
import type { VoiceDeliveryResult } from '../delivery/voice-message-records'
import { currentAttemptId, isCurrentVoiceAttempt } from '../delivery/voice-delivery-state'
import type { VoiceOutboxEntry, VoiceOutboxStage } from '../outbox/voice-outbox-entry'
import { getVoiceOutboxEntry } from '../outbox/voice-outbox-records'
import { moveEntry, NO_FAILURE, noteArrival } from './entry-changes'
import type { VoiceSendContext, VoiceSendOrder } from './voice-send-types'

type Progress = Partial<Pick<VoiceOutboxEntry, 'filePath' | 'uploadSessionId' | 'mediaId'>>

/**
 * Writes down each step of an attempt before it is taken. Each gives whether it wrote: once another attempt has begun, or
 * this one is settled, nothing is written any more.
 */
export interface VoiceCheckpoint {
  readonly clientRequestId: string
  readonly voiceMessageId: string
  readonly settled: boolean
  markUploading(progress: Progress): boolean
  markMediaReady(progress: Progress): boolean
  markSending(progress: Progress): boolean
  settle(receipt: VoiceDeliveryResult): boolean
  /**
   * A failure can take back the mark that a command was dispatched, but can't set it. When the
   * field is left out, the entry keeps what it has.
   */
  fail(failure: { reason: string; code?: string; stage?: string; dispatchAttempted?: false }): boolean
  detach(): void
}

/** Puts a fresh recording into the outbox. Nothing when it is refused; then nothing may be sent. */
export function createVoiceCheckpoint(
  context: VoiceSendContext,
  order: VoiceSendOrder,
): { entry: VoiceOutboxEntry; checkpoint: VoiceCheckpoint } | undefined {
  const entry = firstEntry(context, order)
  if (!context.store.write(order.userId, entry)) return undefined
  return { entry, checkpoint: followVoiceAttempt(context, order.userId, entry) }
}

function firstEntry(context: VoiceSendContext, { chatId, segment }: VoiceSendOrder): VoiceOutboxEntry {
  const { identity, archive, historyAfterSeq } = context
  const { capture, filePath, filename, mimeType, durationMs, recordedAt = Date.now() } = segment
  // NaN stands for no offset and fails the isFinite check below, so displayTimestamp is left out.
  // With recordedAt 1000 and an offset of 200 it becomes 1200.
  const { displayClockOffsetMs: offsetMs = NaN, waveform, uploadSessionId } = capture ?? {}
  // What the capture says goes before what the segment says, here and for the delivery reference.
  const review = capture?.review ?? segment.review
  const creationDeliveryRef = capture?.creationDeliveryRef ?? segment.creationDeliveryRef
  return {
    chatId,
    filePath,
    filename,
    mimeType,
    durationMs,
    recordedAt,
    updatedAt: Date.now(),
    clientRequestId: capture?.clientRequestId ?? identity.newClientRequestId(),
    voiceMessageId: capture?.voiceMessageId ?? identity.newVoiceMessageId(),
    stage: 'recorded',
    attempts: 0,
    dispatchAttempted: false,
    ...(review && { review }),
    ...(creationDeliveryRef && { creationDeliveryRef }),
    ...(historyAfterSeq !== undefined && { historyAfterSeq }),
    ...(archive && { deliveryMode: 'stream-first' }),
    ...(capture && { streamSessionId: capture.streamSessionId }),
    ...(uploadSessionId && { uploadSessionId }),
    ...(waveform && { waveform, waveformState: 'ready' }),
    ...(Number.isFinite(offsetMs) && { displayTimestamp: recordedAt + offsetMs }),
  }
}

/** Goes on with an entry that is in the outbox. */
export function followVoiceAttempt(
  context: VoiceSendContext,
  userId: string,
  entry: VoiceOutboxEntry,
): VoiceCheckpoint {
  const { clientRequestId, voiceMessageId } = entry
  const attemptId = currentAttemptId(entry)
  // A fresh entry has 0 attempts and is counted as 1 from its first step. A retry arrives with its
  // count already raised, so 2 stays 2.
  const attempts = Math.max(1, entry.attempts)
  let settled = false

  const isCurrent = (): boolean => !settled && isCurrentVoiceAttempt(userId, clientRequestId, attemptId)
  // NO_FAILURE comes first, so each step clears an earlier failure while fail can still set its
  // own. The stage and the count come last, so no change can replace them.
  const move = (stage: VoiceOutboxStage, change: Partial<VoiceOutboxEntry>): boolean =>
    isCurrent() && moveEntry(context, userId, entry, { ...NO_FAILURE, ...change, stage, attempts }) !== null

  return {
    clientRequestId,
    voiceMessageId,
    get settled() {
      return settled
    },
    markUploading: (progress) => move('uploading', progress),
    markMediaReady: (progress) => move('media-ready', progress),
    markSending: (progress) => move('delivering', { deliveryProgress: 'processing', ...progress }),
    settle(receipt) {
      // Has to be read before settled is set, because isCurrent is false afterwards. It is read
      // from the outbox since the entry held here lacks what the steps have written meanwhile.
      const latest = isCurrent() ? getVoiceOutboxEntry(userId, clientRequestId) : undefined
      settled = true
      // After a retry, the page places the reply itself.
      const replyPresentation = entry.retryAttemptId ? undefined : 'pending'
      return latest !== undefined && noteArrival(context, userId, latest, receipt, replyPresentation)
    },
    fail({ reason, code, stage, ...change }) {
      const failure = { failureReason: reason, failureCode: code, failureStage: stage }
      // Must be written before settled is set, or move would refuse it. The checkpoint is closed
      // afterwards even if the write failed.
      const isWritten = move('failed', { deliveryProgress: undefined, ...failure, ...change })
      settled = true
      return isWritten
    },
    // Stops further writes without touching the entry, which stays in its stage for whoever goes
    // on with it.
    detach: () => void (settled = true),
  }
}
