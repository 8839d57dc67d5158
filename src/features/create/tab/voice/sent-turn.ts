/*
 * Builds a pending turn from the receipt of a sent voice message. The bubble comes from the
 * message's status, the reply from the chat part of the receipt, and the time from this device's
 * outbox.
 */
import { buildAssistantReplies } from '../../chat/messages/assistant-replies'
import type { PendingVoiceTurn } from '../../chat/messages/pending-voice-turns'
import { voiceBubbleFromStatus } from '../../chat/messages/voice-bubble'
import { latestVoiceDelivery } from '../../chat/voice/outbox/voice-outbox-records'
import type { VoiceSent } from '../../chat/voice/sending/voice-send-types'

/** A message that has arrived, with what the interviewer says to it, until the chat's history tells both. */
export function turnOfSent(ownerId: string, { clientRequestId, result }: VoiceSent): PendingVoiceTurn {
  const { voiceMessage, chat } = result
  const { chatId, voiceMessageId, creationDeliveryRef } = voiceMessage
  // The message's own event id goes before the chat's. A null becomes undefined, which leaves the
  // key out of the turn.
  const userMessageEventId = voiceMessage.userMessageEventId ?? chat.userMessageEventId ?? undefined
  const { displayTimestamp, recordedAt } = latestVoiceDelivery(ownerId, voiceMessageId) ?? {}
  const timestamp = displayTimestamp ?? recordedAt
  const { reply, replyItems, readAloudRef, creationAnswerState, creationDeliveryState } = chat
  const told = buildAssistantReplies({
    clientRequestId,
    reply,
    replyItems,
    readAloudRef,
    creationAnswerState,
    creationDeliveryState,
    timestamp,
    userMessageEventId,
    seq: chat.replySeq ?? undefined,
  })
  // Unknown values are left out instead of being set to undefined: `place` spreads this turn over
  // the older one of the same name, and an undefined key would wipe out what that one knew.
  return {
    clientRequestId,
    chatId,
    stage: 'awaiting-history',
    // The interviewer goes on thinking until the reply can be read.
    bubble: { ...voiceBubbleFromStatus(voiceMessage), ...(!told.reply && { agentProcessing: true }) },
    ...(timestamp !== undefined && { timestamp }),
    ...(userMessageEventId && { userMessageEventId }),
    ...(chat.messageSeq !== null && { seq: chat.messageSeq }),
    ...(creationDeliveryRef && { creationDeliveryRef }),
    ...told,
  }
}
