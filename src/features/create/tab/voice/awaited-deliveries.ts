/*
 * Finds the outbox entries of the open chat whose creation delivery is still undecided and gives
 * their request ids. Each entry is compared with the delivery state the conversation has already
 * restored, and only if that doesn't settle it is the delivery fetched. A fetched delivery goes to
 * the conversation first and to the outbox second, and both must take it before the entry counts
 * as decided.
 */
import type { VoiceOutboxEntry } from '../../chat/voice/outbox/voice-outbox-entry'
import { readVoiceOutbox, updateVoiceOutboxRecord } from '../../chat/voice/outbox/voice-outbox-records'
import { pageChatApi } from '../../test-scenarios/test-scenario-state'
import type { ConversationRoom } from '../conversation/conversation-room'

/**
 * Some messages answer a question about the story. Gives those of which nobody knows yet what the answer has changed: they
 * are kept, although the chat shows them.
 */
export async function findOpenAnswers({ conversation }: ConversationRoom, isCurrent: () => boolean): Promise<string[]> {
  const ownerId = conversation.principalUserId.value
  const chatId = conversation.currentChatId.value
  if (!ownerId || !chatId) return []
  const answers = readVoiceOutbox(ownerId).filter((entry) => entry.chatId === chatId && entry.creationDeliveryRef)
  const open: string[] = []
  for (const entry of answers) {
    // Once the caller is no longer current, all answers count as open, even those found decided a
    // moment ago.
    if (!isCurrent()) return answers.map(({ clientRequestId }) => clientRequestId)
    if (!(await isDecided(entry))) open.push(entry.clientRequestId)
  }
  return open

  async function isDecided({ clientRequestId, creationDeliveryRef }: VoiceOutboxEntry): Promise<boolean> {
    const { deliveryId = '' } = creationDeliveryRef ?? {}
    const restored = conversation.creationDeliveryRestore.value
    const isKnown = restored?.status === 'found' && restored.deliveryIds.includes(deliveryId)
    // An absent delivery settles an entry too. A restore for another chat settles nothing.
    if (restored?.chatId === chatId && (isKnown || restored.status === 'absent')) return true
    try {
      const read = await pageChatApi.fetchCreationDelivery(chatId ?? '', deliveryId)
      if (read.status === 'absent') return true
      if (read.status !== 'found' || !isCurrent()) return false
      if (!conversation.applyCreationDeliveryRead(chatId ?? '', read)) return false
      const { status, ...item } = read
      const creationDeliveryState = { status, currentDeliveryId: null, items: [item] }
      return updateVoiceOutboxRecord(ownerId, clientRequestId, { creationDeliveryState }) !== null
    } catch {
      // A failed read proves nothing, so the entry stays open.
      return false
    }
  }
}
