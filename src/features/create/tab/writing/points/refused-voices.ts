import { standingOf } from '../../../chat/ledger/standing'
import type { VoiceOutboxEntry } from '../../../chat/voice/outbox/voice-outbox-entry'
import { latestVoiceDelivery } from '../../../chat/voice/outbox/voice-outbox-records'
import type { ConversationRoom } from '../../conversation/conversation-room'
import type { SpokenTurns } from '../../voice/spoken-turns'
import type { RefusedVoice } from './points-shortage'

/** The spoken messages of the open chat that wait for points. */
export function findRefusedVoices(
  { conversation }: Pick<ConversationRoom, 'conversation'>,
  spoken: Pick<SpokenTurns, 'turns'>,
  retry: (voiceMessageId: string) => Promise<unknown>,
) {
  const latest = (voiceMessageId: string): VoiceOutboxEntry | null =>
    latestVoiceDelivery(conversation.principalUserId.value, voiceMessageId)
  const isRefused = (entry: VoiceOutboxEntry | null): entry is VoiceOutboxEntry =>
    entry !== null && standingOf(entry) === 'unsent' && entry.failureCode === 'creation_points_required'

  return {
    refused: (): RefusedVoice[] =>
      spoken.turns.value
        .map(({ bubble }) => latest(bubble.voiceMessageId))
        .filter(isRefused)
        .filter(({ chatId }) => chatId === conversation.currentChatId.value)
        .map(({ clientRequestId: requestId, voiceMessageId, updatedAt }) => ({ requestId, voiceMessageId, updatedAt })),
    /** False while points are still missing. One that was sent or thrown away meanwhile needs nothing more. */
    async retryVoice({ requestId, voiceMessageId }: Pick<RefusedVoice, 'requestId' | 'voiceMessageId'>) {
      if (latest(voiceMessageId)?.clientRequestId !== requestId) return true
      await retry(voiceMessageId)
      return !isRefused(latest(voiceMessageId))
    },
  }
}
