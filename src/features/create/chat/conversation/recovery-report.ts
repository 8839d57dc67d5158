/*
 * Marks an entry as reported, then starts detached work: delivery states are brought up to date if
 * the entry is in the open chat, and `onRecoverySettled` is called if the page has set it. Neither
 * waits for the other, and both get the same check of whether the page has moved on.
 */
import type { TurnResult } from '../api/chat-records'
import { bindCreationDeliveries } from '../messages/delivery-binding'
import { findPendingDiscussion } from '../records/pending-discussions'
import { runDetached } from '../requests/detached'
import type { ChatHistory } from './history'
import type { ConversationCore } from './state'
import type { TurnEntries, TurnEntry } from './turn-entries'

/** Tells the page, once, that a turn has ended out of sight. */
export function createRecoveryReport(core: ConversationCore, entries: TurnEntries, history: ChatHistory) {
  const { state, options } = core

  return (entry: TurnEntry, { creationDeliveryState }: TurnResult): void => {
    const { chatId, clientRequestId: chatClientRequestId } = entry.turn
    // An entry without a chat isn't marked, so it can still be reported once it has one.
    if (entry.isReported || chatId === null) return
    entry.isReported = true
    const isUnchanged = core.capture('owner', 'chat', 'restoreVersion')
    // A newer input also makes the report outdated, even in the same chat.
    const isCurrent = (): boolean => isUnchanged() && entry.observationToken === state.inputToken
    const creationStoryId = findPendingDiscussion(entry.owner, chatClientRequestId)?.storyId

    if (entries.isInOpenChat(entry)) {
      if (creationDeliveryState) history.noteDeliveries(chatId, creationDeliveryState)
      else runDetached(() => bindDeliveries(chatId, isCurrent))
    }
    runDetached(() => options.onRecoverySettled?.({ chatClientRequestId, chatId, creationStoryId, isCurrent }))
  }

  async function bindDeliveries(chatId: string, isCurrent: () => boolean): Promise<void> {
    const deliveries = await history.readDeliveries(chatId)
    // The chat may have changed during the read, and `state.messages` would then hold other rows.
    if (!isCurrent()) return
    history.noteDeliveries(chatId, deliveries)
    if (deliveries.status === 'found') state.messages = bindCreationDeliveries(state.messages, deliveries)
  }
}
