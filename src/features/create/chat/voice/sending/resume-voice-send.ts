/*
 * Finds out what became of a message whose sending was interrupted, and writes the answer into its
 * entry. One probe gives a verdict: delivered and failed settle the entry, pending and missing
 * update it or leave it alone. An entry that changed while the probe was out isn't touched.
 */
import {
  deliveryProgressOf,
  probeVoiceMessageState,
  reconcileDeliveryRef,
  voiceRevisionPatch,
} from '../delivery/voice-delivery-state'
import type { VoiceMessageStatus } from '../delivery/voice-message-records'
import type { VoiceOutboxEntry } from '../outbox/voice-outbox-entry'
import { changeEntry, moveEntry, moveToNotSent, settleArrived, settleFailed } from './entry-changes'
import { notStored, stillSending } from './send-outcomes'
import { hasNeverArrived, isUntouchedEntry, isUnderWay } from './voice-run'
import type { VoiceSendContext, VoiceSendResult } from './voice-send-types'

/** Asks what has become of an entry whose sending was cut off. It sends nothing. */
export async function resumeVoiceSend(
  context: VoiceSendContext,
  userId: string,
  entry: VoiceOutboxEntry,
): Promise<VoiceSendResult> {
  const verdict = await probeVoiceMessageState(context.delivery, entry, false, context.readSignal)
  // The answer can be older than what is known by now.
  if (!isUntouchedEntry(context, userId, entry)) return stillSending(entry)
  switch (verdict.kind) {
    case 'delivered': {
      const receipt = reconcileDeliveryRef(verdict.result, entry.creationDeliveryRef)
      return settleArrived(context, userId, entry, receipt)
    }
    case 'failed':
      return settleFailed(context, userId, entry, verdict.status)
    case 'pending':
      return notePending(context, userId, entry, verdict.status)
    case 'missing':
      return noteMissing(context, userId, entry)
    // Any other verdict proves nothing, so the entry stays as it is and a later look can ask
    // again.
    default:
      return stillSending(entry)
  }
}

function notePending(
  context: VoiceSendContext,
  userId: string,
  entry: VoiceOutboxEntry,
  status?: VoiceMessageStatus,
): VoiceSendResult {
  // With no status there is nothing new to write, and a sending that is still under way keeps its
  // own progress.
  if (!status && isUnderWay(context, userId, entry)) return stillSending(entry)
  // Only a real status clears the old failure code, and an empty transcript doesn't replace one
  // already stored.
  const noted = changeEntry(userId, entry, {
    deliveryProgress: deliveryProgressOf(status),
    ...(status && { ...voiceRevisionPatch(entry, status), failureCode: undefined }),
    ...(status?.transcript && { transcript: status.transcript }),
  })
  return noted ? stillSending(entry) : notStored(entry)
}

function noteMissing(context: VoiceSendContext, userId: string, entry: VoiceOutboxEntry): VoiceSendResult {
  // While a sending is under way, the server may simply not have the message yet, so its absence
  // means nothing.
  if (isUnderWay(context, userId, entry)) return stillSending(entry)
  // Else nobody could ever send it again: only what has failed can be.
  if (hasNeverArrived(entry)) moveToNotSent(context, userId, entry)
  else moveEntry(context, userId, entry, { deliveryProgress: 'unknown' })
  // The caller gets the same result in each case; the difference between not sent and unknown is
  // only in the record.
  return stillSending(entry)
}
