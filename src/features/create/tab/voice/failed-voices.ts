/*
 * Asks the server about each failed entry of the talk, one after the other, and writes what it
 * learns back to the outbox. An answer is used only if the entry is still failed, is on the same
 * attempt, and the answer's revision is not behind it. The server's state is then turned into a
 * patch that moves the entry on to history, puts it back under way, or words its failure anew.
 * Patches that alter nothing are not written.
 */
import {
  compareDeliveryRevision,
  currentAttemptId,
  deliveryProgressOf,
  voiceRevisionPatch,
} from '../../chat/voice/delivery/voice-delivery-state'
import type { VoiceMessageStatus } from '../../chat/voice/delivery/voice-message-records'
import { describeVoiceFailure } from '../../chat/voice/outbox/describe-voice-failure'
import { voiceFailureCode } from '../../chat/voice/outbox/voice-failures'
import type { VoiceOutboxEntry } from '../../chat/voice/outbox/voice-outbox-entry'
import {
  getVoiceOutboxEntry,
  readVoiceOutbox,
  updateVoiceOutboxRecord,
} from '../../chat/voice/outbox/voice-outbox-records'
import type { VoiceSendContext } from '../../chat/voice/sending/voice-send-types'

/** What failed here may have been sent since, from another phone or by the server itself. */
export async function refreshFailedVoices(
  { delivery, isActive, readSignal }: VoiceSendContext,
  userId: string,
  isInTalk: (chatId: string) => boolean,
): Promise<void> {
  const failed = readVoiceOutbox(userId).filter((entry) => isInTalk(entry.chatId) && entry.stage === 'failed')
  for (const { clientRequestId, voiceMessageId, ...before } of failed) {
    const { chatId } = before
    const status = await delivery.fetchVoiceMessageState?.(chatId, voiceMessageId, readSignal).catch(() => undefined)
    // Only an explicit false ends the loop; a context without isActive goes on.
    if (isActive?.() === false) return
    // The entry is read again because a retry may have changed it during the request. The attempt
    // from before the wait must match the one found now.
    const entry = getVoiceOutboxEntry(userId, clientRequestId)
    const attempt = currentAttemptId({ ...before, clientRequestId })
    if (!status || entry?.stage !== 'failed' || currentAttemptId(entry) !== attempt) continue
    if (!['current', 'newer'].includes(compareDeliveryRevision(entry, status))) continue
    const change = { ...voiceRevisionPatch(entry, status), ...changeOf(status) }
    // JSON leaves out undefined values, so clearing a field that is already missing counts as no
    // change.
    if (tellsMore(entry, change)) updateVoiceOutboxRecord(userId, clientRequestId, change)
  }
}

/** The time of the last change says when somebody failed, so it stays while nothing is new. */
const tellsMore = (entry: VoiceOutboxEntry, change: Partial<VoiceOutboxEntry>): boolean =>
  JSON.stringify({ ...entry, ...change }) !== JSON.stringify(entry)

/**
 * The undefined values are spelled out so that they override the old failure when spread over an
 * entry; missing keys would leave it standing.
 */
const NO_FAILURE = { failureCode: undefined, failureStage: undefined, failureReason: undefined }

function changeOf(status: VoiceMessageStatus): Partial<VoiceOutboxEntry> {
  const { state, transcript, retryAllowed, discardAllowed } = status
  const userMessageEventId = status.userMessageEventId ?? undefined
  // A delivered status without an event id matches no branch and ends in the empty change below,
  // so just the revision patch applies.
  if (state === 'delivered' && userMessageEventId) {
    const isOver = { retryAllowed: false, discardAllowed: false }
    return {
      ...NO_FAILURE,
      ...isOver,
      stage: 'awaiting-history',
      deliveryProgress: undefined,
      transcript,
      userMessageEventId,
    }
  }
  if (state === 'received') {
    const isUnderWay = { stage: 'delivering', failureConfirmed: undefined } as const
    return { ...NO_FAILURE, ...isUnderWay, deliveryProgress: deliveryProgressOf(status), transcript }
  }
  if (state !== 'failed') return {}
  const failureCode = voiceFailureCode(status) ?? status.failureCode ?? 'creation_voice_processing_failed'
  const failure = describeVoiceFailure({
    code: failureCode,
    stage: status.failureStage,
    retryable: retryAllowed,
    inAgentConversation: userMessageEventId !== undefined,
  })
  // Permissions must be literally true: a missing retryAllowed is stored as false.
  return {
    failureCode,
    failureStage: failure.stage,
    failureReason: failure.message,
    transcript,
    userMessageEventId,
    retryAllowed: retryAllowed === true,
    discardAllowed: discardAllowed === true,
  }
}
