import { standingOf } from '../../../chat/ledger/standing'
import type { VoiceOutboxEntry } from '../../../chat/voice/outbox/voice-outbox-entry'
import { getVoiceOutboxEntry, latestVoiceDelivery } from '../../../chat/voice/outbox/voice-outbox-records'
import type { ConversationRoom } from '../../conversation/conversation-room'
import type { SpokenTurns } from '../../voice/spoken-turns'
import type { WaitingStepEnd } from './points-resume'
import type { RefusedVoice } from './points-shortage'

const POINTS_MISSING = 'creation_points_required'

/** The server has said no for a reason that points don't mend. The message tells it, and waits for its speaker. */
const isRefusedOtherwise = ({ stage, failureCode, failureConfirmed, dispatchAttempted }: VoiceOutboxEntry): boolean =>
  stage === 'failed' &&
  (failureConfirmed || dispatchAttempted === false) &&
  ![POINTS_MISSING, 'creation_voice_not_sent'].includes(failureCode ?? '')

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
    isUnsent(entry) && entry.failureCode === POINTS_MISSING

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
      if (after.updatedAt === before.updatedAt) return 'unheard'
      if (isRefused(after)) return 'refused'
      return isRefusedOtherwise(after) ? 'done' : 'unheard'
    },
  }
}
