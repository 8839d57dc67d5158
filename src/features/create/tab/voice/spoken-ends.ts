import { watch } from 'vue'
import { answeredEventIds } from '../../chat/messages/visible-messages'
import type { ConversationRoom } from '../conversation/conversation-room'
import type { SpokenTurns } from './spoken-turns'

/**
 * Tells that a spoken message has its answer, as soon as the chat shows it. Most answers come later than the receipt of
 * their message, and each by another road, so only the rows are asked.
 */
export function watchSpokenEnds({ conversation }: Pick<ConversationRoom, 'conversation'>, spoken: SpokenTurns): void {
  const { messages, currentChatId, tellTurnEnd } = conversation
  /** With the event under which the server has taken each message, once that is known. */
  const awaited = new Map<string, string | undefined>()

  watch([messages, spoken.turns], () => {
    const chatId = currentChatId.value
    for (const turn of spoken.turns.value) {
      const { voiceMessageId } = turn.bubble
      if (turn.chatId === chatId) awaited.set(voiceMessageId, turn.userMessageEventId ?? awaited.get(voiceMessageId))
    }
    if (!chatId || awaited.size === 0) return
    for (const { voice, userMessageEventId } of messages.value) {
      if (voice && userMessageEventId && awaited.has(voice.voiceMessageId)) {
        awaited.set(voice.voiceMessageId, userMessageEventId)
      }
    }
    const answered = answeredEventIds(messages.value)
    for (const [messageId, eventId] of awaited) {
      if (eventId === undefined || !answered.has(eventId)) continue
      awaited.delete(messageId)
      tellTurnEnd({ messageId, medium: 'voice', chatId, outcome: 'answered' })
    }
  })
}
