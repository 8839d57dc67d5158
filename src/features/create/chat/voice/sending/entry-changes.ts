/*
 * Writes what happens to a message on its way into its outbox record, then tells the page. The
 * record comes first: moveEntry reports only an entry that was really stored, and a write that
 * gives null ends as notStored instead of as a success. An arrival bypasses the progress report
 * and has a callback of its own, while failures go through moveEntry so that the page hears of
 * them like of any other step.
 */
import { runDetached } from '../../requests/detached'
import { cancelVoiceArchive } from '../archive/voice-archives'
import { voiceRevisionPatch } from '../delivery/voice-delivery-state'
import type { VoiceDeliveryResult, VoiceMessageStatus } from '../delivery/voice-message-records'
import { describeVoiceFailure } from '../outbox/describe-voice-failure'
import { isDiscardableVoiceFailure, voiceFailureCode } from '../outbox/voice-failures'
import type { VoiceOutboxEntry } from '../outbox/voice-outbox-entry'
import { getVoiceOutboxEntry, updateVoiceOutboxRecord } from '../outbox/voice-outbox-records'
import { notSent, notStored, sent } from './send-outcomes'
import type { VoiceSendContext, VoiceSendResult } from './voice-send-types'

// What is written into an entry on its way, and who is told.

type Change = Partial<VoiceOutboxEntry>

/** What an entry that moves on leaves behind. */
export const NO_FAILURE = {
  failureCode: undefined,
  failureStage: undefined,
  failureReason: undefined,
  failureConfirmed: undefined,
  retryAllowed: undefined,
  discardAllowed: undefined,
} satisfies Change

/**
 * Only clientRequestId picks the record, so a caller may hold an older copy of the entry. Null
 * means that nothing was written and has to be checked before anyone is told.
 */
export const changeEntry = (
  userId: string,
  { clientRequestId }: Pick<VoiceOutboxEntry, 'clientRequestId'>,
  change: Change,
): VoiceOutboxEntry | null => updateVoiceOutboxRecord(userId, clientRequestId, change)

/** Nobody needs the sound of a message that can only be recorded again. */
export function reportProgress(context: VoiceSendContext, userId: string, entry: VoiceOutboxEntry): void {
  // The entry must already carry its new failure fields here, as they decide whether the archive
  // is given up.
  if (isDiscardableVoiceFailure(entry)) cancelVoiceArchive(userId, entry.voiceMessageId)
  runDetached(() => context.onProgress?.(entry.stage, entry))
}

/** Writes a change and tells of it. */
export function moveEntry(
  context: VoiceSendContext,
  userId: string,
  entry: Pick<VoiceOutboxEntry, 'clientRequestId'>,
  change: Change,
): VoiceOutboxEntry | null {
  const moved = changeEntry(userId, entry, change)
  if (moved) reportProgress(context, userId, moved)
  return moved
}

/** The message is in the chat, and waits here until the history shows it. */
export function noteArrival(
  context: VoiceSendContext,
  userId: string,
  entry: VoiceOutboxEntry,
  { voiceMessage, chat }: VoiceDeliveryResult,
  replyPresentation?: 'pending',
): boolean {
  const { mediaId, transcript, waveform, waveformState, durationMs } = voiceMessage
  // Either half of the receipt can carry the event id, and the message's own wins. With neither,
  // the spread below adds nothing and the id already in the entry isn't overwritten.
  const userMessageEventId = voiceMessage.userMessageEventId ?? chat.userMessageEventId
  const { creationAnswerState, creationDeliveryState } = chat
  // Order matters: NO_FAILURE comes after the revision patch, so no old failure survives an
  // arrival. A missing waveformState counts as ready; with any other state the waveform is
  // cleared, even if one was sent.
  const written = changeEntry(userId, entry, {
    ...voiceRevisionPatch(entry, voiceMessage),
    ...NO_FAILURE,
    stage: 'awaiting-history',
    deliveryProgress: undefined,
    replyPresentation,
    mediaId: mediaId ?? undefined,
    transcript,
    waveformState,
    durationMs,
    waveform: (waveformState ?? 'ready') === 'ready' ? (waveform ?? undefined) : undefined,
    ...(userMessageEventId && { userMessageEventId }),
    ...(creationAnswerState && { creationAnswerState }),
    ...(creationDeliveryState && { creationDeliveryState }),
  })
  if (!written) return false
  // The entry is read again because it may have been removed or moved on by the time this runs.
  // Only one that still awaits the history is passed on, and in its latest form.
  runDetached(() => {
    const latest = getVoiceOutboxEntry(userId, entry.clientRequestId)
    if (latest?.stage === 'awaiting-history') context.onReceiptPersisted?.(latest)
  })
  return true
}

/** The same for a message that had arrived without this phone knowing. */
export const settleArrived = (
  context: VoiceSendContext,
  userId: string,
  entry: VoiceOutboxEntry,
  receipt: VoiceDeliveryResult,
): VoiceSendResult =>
  noteArrival(context, userId, entry, receipt, 'pending') ? sent(entry, receipt) : notStored(entry)

/** The server says that it has failed. */
export function settleFailed(
  context: VoiceSendContext,
  userId: string,
  entry: VoiceOutboxEntry,
  status: VoiceMessageStatus,
  retryAllowed = status.retryAllowed,
): VoiceSendResult {
  // The first code found wins. If the status yields none, for example with failureCode null, the
  // general processing failure is stored, so a failed entry is never without a code. The
  // retryAllowed used here is the parameter, which lets a caller overrule the status.
  const failureCode = voiceFailureCode(status) ?? status.failureCode ?? 'creation_voice_processing_failed'
  const failure = describeVoiceFailure({ code: failureCode, stage: status.failureStage, retryable: retryAllowed })
  const { waveform, waveformState, transcript, userMessageEventId, deliveryAttempted, discardAllowed } = status
  // The server's own discardAllowed decides if it is given. Otherwise an attempted delivery leaves
  // it undefined, and one that wasn't attempted, or isn't mentioned, makes it true.
  const moved = moveEntry(context, userId, entry, {
    ...voiceRevisionPatch(entry, status),
    stage: 'failed',
    deliveryProgress: undefined,
    failureConfirmed: true,
    retryAllowed,
    failureCode,
    failureStage: failure.stage,
    failureReason: failure.message,
    waveform: waveform ?? undefined,
    waveformState,
    transcript,
    userMessageEventId: userMessageEventId ?? undefined,
    discardAllowed: discardAllowed ?? (deliveryAttempted ? undefined : true),
  })
  // The result carries the same sentence that was just stored as failureReason, so the page and
  // the entry tell the same story.
  return moved ? notSent('voice-message-failed', failure.message, entry) : notStored(entry)
}

/** The server has never heard of it. Only the user sends it again. */
export const moveToNotSent = (
  context: VoiceSendContext,
  userId: string,
  entry: VoiceOutboxEntry,
): VoiceOutboxEntry | null =>
  moveEntry(context, userId, entry, {
    stage: 'failed',
    deliveryProgress: undefined,
    dispatchAttempted: false,
    failureCode: 'creation_voice_not_sent',
    failureStage: undefined,
    failureReason: '未发送，内容已保留',
    failureConfirmed: undefined,
    retryAllowed: true,
    discardAllowed: true,
  })
