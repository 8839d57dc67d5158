import { watch } from 'vue'
import { answeredVoiceEventIds } from '../../chat/messages/visible-messages'
import type { ConversationRoom } from '../conversation/conversation-room'
import type { SpokenTurns } from './spoken-turns'

/**
 * Tells that a spoken message has its answer, as soon as the chat shows it. Most answers come later than the receipt of
 * their message, and each by another road, so only the rows are asked.
 */
export function watchSpokenEnds({ conversation }: Pick<ConversationRoom, 'conversation'>, spoken: SpokenTurns): void {
  const { messages, currentChatId, tellTurnEnd } = conversation
  const awaited = new Set<string>()

  watch([messages, spoken.turns], () => {
    const chatId = currentChatId.value
    for (const turn of spoken.turns.value) {
      if (turn.chatId === chatId) awaited.add(turn.bubble.voiceMessageId)
    }
    if (!chatId || awaited.size === 0) return
    const answered = answeredVoiceEventIds(messages.value)
    for (const { voice, userMessageEventId = '' } of messages.value) {
      if (!voice || !awaited.has(voice.voiceMessageId) || !answered.has(userMessageEventId)) continue
      awaited.delete(voice.voiceMessageId)
      tellTurnEnd({ messageId: voice.voiceMessageId, medium: 'voice', chatId, outcome: 'answered' })
    }
  })
}
