/*
 * Sends the command of a voice message and turns its ending into a stored state and a result.
 * deliverVoice marks the entry, reserves a place in the conversation and notes the dispatch before
 * commandVoice sends and takes the receipt in. Errors go to endFailedDelivery, which keeps a
 * message pending when it may have arrived and records a failure otherwise. The run is checked
 * again after the waits, so that one that has been replaced doesn't write over its successor.
 */
import { failureFacts, isWorthRetrying } from '@/api/api-client-error'
import { runDetached } from '../../requests/detached'
import { hurryVoiceArchive } from '../archive/voice-archives'
import {
  compareDeliveryRevision,
  currentAttemptId,
  isUncertainVoiceError,
  reconcileDeliveryRef,
  voiceCommandKey,
} from '../delivery/voice-delivery-state'
import type { VoiceInputTicket } from '../delivery/voice-message-api'
import type { VoiceDeliveryResult } from '../delivery/voice-message-records'
import { describeVoiceFailure } from '../outbox/describe-voice-failure'
import type { VoiceOutboxEntry } from '../outbox/voice-outbox-entry'
import { getVoiceOutboxEntry } from '../outbox/voice-outbox-records'
import { asRecord, voiceErrorCodeOf } from '../outbox/voice-readers'
import { changeEntry, reportProgress } from './entry-changes'
import { notSent, notStored, sent, stillSending } from './send-outcomes'
import {
  COMMAND_TIMEOUT_MS,
  endUnstored,
  interruptRun,
  isCurrentRun,
  isWantedRun,
  requestsOf,
  type VoiceRun,
} from './voice-run'
import type { VoiceSendContext, VoiceSendResult } from './voice-send-types'

/** Sends a message whose sound is on the server, or on its way there. */
export async function deliverVoice(run: VoiceRun, mediaId?: string): Promise<VoiceSendResult> {
  const { context, userId, entry, checkpoint } = run
  if (!checkpoint.markSending(mediaId ? { mediaId } : {})) return endUnstored(run)
  try {
    const inputTicket = await reserveVoiceInput(context, entry, currentAttemptId(entry))
    if (!isWantedRun(run)) return interruptRun(run)
    const dispatched = { dispatchAttempted: true, dispatchedAt: Date.now(), inputTicket }
    // Stored before the command goes out, so that after a restart the entry still says that the
    // message may have been sent. If this can't be stored, nothing is sent.
    if (!changeEntry(userId, entry, dispatched)) return endUnstored(run)
    // The await matters: without it a rejected command would get past the catch below.
    return await commandVoice(run, () => sendMessage(context, entry, inputTicket, mediaId))
  } catch (error) {
    return endFailedDelivery(run, error)
  }
}

/** Keeps a place in the conversation. Nothing when the server offers none. */
export async function reserveVoiceInput(
  { delivery }: VoiceSendContext,
  { chatId, voiceMessageId: logicalMessageId }: VoiceOutboxEntry,
  attemptId: string,
): Promise<VoiceInputTicket | undefined> {
  if (!delivery.reserveInputIntent) return undefined
  const identity = { chatId, attemptId, logicalMessageId }
  const reserved = await delivery.reserveInputIntent({ ...identity, medium: 'voice' })
  const names = ['chatId', 'attemptId', 'logicalMessageId'] as const
  // The answer has to repeat all three ids. One that can't be read as a record gives undefined for
  // each and is refused as well.
  if (names.some((name) => asRecord(reserved)?.[name] !== identity[name])) {
    throw new Error('creation_input_identity_conflict')
  }
  return { attemptId }
}

async function sendMessage(
  { delivery }: VoiceSendContext,
  entry: VoiceOutboxEntry,
  inputTicket?: VoiceInputTicket,
  mediaId?: string,
): Promise<VoiceDeliveryResult> {
  const { chatId, clientRequestId, voiceMessageId, streamSessionId, creationDeliveryRef } = entry
  const { durationMs, waveform } = entry
  const message = { chatId, clientRequestId, voiceMessageId, inputTicket, streamSessionId, creationDeliveryRef }
  // With a media id the server has the sound already. Without one, length and waveform go along,
  // since the sound itself comes later.
  if (mediaId) return delivery.sendVoiceMessage({ ...message, mediaId })
  if (!delivery.sendStreamVoiceMessage) throw new Error('voice_stream_command_missing')
  return delivery.sendStreamVoiceMessage({ ...message, durationMs, waveform })
}

/** Sends the command of an attempt, once, and takes its receipt in. */
export async function commandVoice(run: VoiceRun, send: () => Promise<VoiceDeliveryResult>): Promise<VoiceSendResult> {
  const { context, userId, entry, checkpoint } = run
  const { chatId, clientRequestId } = entry
  const attemptId = currentAttemptId(entry)
  // Read afresh at each call, because the entry can change while the command is under way. If it
  // is gone, the run's own copy serves.
  const latest = (): VoiceOutboxEntry => getVoiceOutboxEntry(userId, clientRequestId) ?? entry
  const command = (): Promise<VoiceDeliveryResult> => {
    // Called from inside the command, so that it is told when the request runner starts the
    // command and not when it is merely asked to.
    runDetached(() => context.onDispatch?.({ userId, chatId, clientRequestId: attemptId }))
    return send()
  }
  // Awaited only further down, because progress has to be shown and the archive woken while the
  // command is still under way.
  const answered = requestsOf(context).run(voiceCommandKey(userId, chatId, attemptId), command, {
    timeoutMs: COMMAND_TIMEOUT_MS,
    isCurrent: () => isCurrentRun(run),
  })
  reportProgress(context, userId, latest())
  hurryVoiceArchive(userId, entry.voiceMessageId)
  runDetached(() => context.archive?.wake())

  const receipt = reconcileDeliveryRef(await answered, entry.creationDeliveryRef)
  const comparison = compareDeliveryRevision(latest(), receipt.voiceMessage)
  // A receipt that is older than the entry, or can't be compared with it, must not overwrite it.
  // This counts as an interruption and not as a failure.
  if (!isCurrentRun(run) || comparison === 'stale' || comparison === 'unknown') return interruptRun(run)
  if (!checkpoint.settle(receipt)) return endUnstored(run)
  return sent(entry, receipt, receipt.voiceMessage.deliveryRequestId ?? attemptId)
}

export function endFailedDelivery(run: VoiceRun, error: unknown): VoiceSendResult {
  const { entry, checkpoint } = run
  const code = voiceErrorCodeOf(error)
  // Asked before anything is written, so that a replaced run leaves neither a failure nor a
  // pending state in the entry.
  if (!isCurrentRun(run)) return interruptRun(run)
  if (isUndecided(error, code)) return endUndecided(run, code)
  const { message: reason, stage } = describeVoiceFailure({ code })
  // For example, a refusal with status 400 that isn't worth retrying sets dispatchAttempted back
  // to false, while a 409 leaves it as it was.
  const isConflict = failureFacts(error).status === 409
  // What the server has refused it doesn't have, so it may be sent again. A conflict can also mean that it is there.
  checkpoint.fail({ reason, code, stage, ...(!isWorthRetrying(error) && !isConflict && { dispatchAttempted: false }) })
  return notSent('voice-message-failed', reason, entry, entry.retryAttemptId)
}

/** A command that took too long may have arrived all the same. */
const isUndecided = (error: unknown, code: string): boolean =>
  isUncertainVoiceError(error) || code.startsWith('request_operation_')

function endUndecided({ userId, entry, checkpoint }: VoiceRun, code: string): VoiceSendResult {
  checkpoint.detach()
  const isWorkedOn = code === 'creation_voice_processing' || code === 'creation_voice_delivery_pending'
  // The stage isn't set to failed, because the message may be there. Of the codes that lead here,
  // just the changed scope is kept on the entry.
  const noted = changeEntry(userId, entry, {
    deliveryProgress: isWorkedOn ? 'processing' : 'unknown',
    ...(code === 'creation_input_scope_changed' && { failureCode: code }),
  })
  // Narrower than isWorkedOn: 'creation_voice_delivery_pending' is stored as 'processing' but
  // reported to the caller as 'unknown'.
  const pendingState = code === 'creation_voice_processing' ? 'processing' : 'unknown'
  // A pending result is given only if the entry has taken the note; otherwise the caller learns
  // that it wasn't stored.
  return noted ? stillSending(entry, { attemptId: entry.retryAttemptId, pendingState }) : notStored(entry)
}
