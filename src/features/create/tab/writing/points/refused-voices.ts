import { standingOf } from '../../../chat/ledger/standing'
import type { VoiceOutboxEntry } from '../../../chat/voice/outbox/voice-outbox-entry'
import { getVoiceOutboxEntry, latestVoiceDelivery } from '../../../chat/voice/outbox/voice-outbox-records'
import type { ConversationRoom } from '../../conversation/conversation-room'
import type { SpokenTurns } from '../../voice/spoken-turns'
import type { WaitingStepEnd } from './points-resume'
import type { RefusedVoice } from './points-shortage'

/** The spoken messages of the open talk that wait for points. */
export function findRefusedVoices(
  { conversation }: Pick<ConversationRoom, 'conversation'>,
  spoken: Pick<SpokenTurns, 'turns'>,
  retry: (voiceMessageId: string) => Promise<unknown>,
) {
  const latest = (voiceMessageId: string): VoiceOutboxEntry | null =>
    latestVoiceDelivery(conversation.principalUserId.value, voiceMessageId)
  const isUnsent = (entry: VoiceOutboxEntry | null): entry is VoiceOutboxEntry =>
    entry !== null && standingOf(entry) === 'unsent'
  const isRefused = (entry: VoiceOutboxEntry | null): entry is VoiceOutboxEntry =>
    isUnsent(entry) && entry.failureCode === 'creation_points_required'

  return {
    refused: (): RefusedVoice[] =>
      spoken.turns.value
        .map(({ bubble }) => latest(bubble.voiceMessageId))
        .filter(isRefused)
        .filter(({ chatId }) => conversation.isInTalk(chatId))
        .map(({ clientRequestId: requestId, voiceMessageId, updatedAt }) => ({ requestId, voiceMessageId, updatedAt })),
    /**
     * One that was sent or thrown away meanwhile needs nothing more. Where the talk has moved on, the message goes along under a
     * new name; its entry keeps its own.
     */
    async retryVoice({ requestId }: Pick<RefusedVoice, 'requestId'>): Promise<WaitingStepEnd> {
      const find = (): VoiceOutboxEntry | null =>
        getVoiceOutboxEntry(conversation.principalUserId.value, requestId) ?? null
      const before = find()
      if (!isUnsent(before)) return 'done'
      await retry(before.voiceMessageId)
      const after = find()
      if (!isUnsent(after)) return 'done'
      return isRefused(after) && after.updatedAt !== before.updatedAt ? 'refused' : 'unheard'
    },
  }
}
