import { bindCreationDeliveries } from './delivery-binding'
import type { ChatDisplayMessage } from './display-message'

/** The rows that the list shows. Rows about assets are left out while a writing contract is open. */
export function visibleChatMessages(
  messages: readonly ChatDisplayMessage[],
  showsAssetNotices = true,
  hasActiveContract = false,
): ChatDisplayMessage[] {
  return bindCreationDeliveries(messages).filter((message) => {
    if (message.assetNotice && (!showsAssetNotices || hasActiveContract)) return false
    if (message.id.startsWith('creation-review:')) return false
    if (message.role === 'user') return true
    return Boolean(message.content.trim() || message.showThinking || message.storyCards?.length)
  })
}

/** The voice messages that have got an answer. */
export function answeredVoiceEventIds(messages: readonly ChatDisplayMessage[]): Set<string> {
  const answered = answeredEventIds(messages)
  const voiceIds = messages
    .filter(({ role, voice }) => role === 'user' && voice)
    .flatMap(({ userMessageEventId }) => userMessageEventId ?? [])
  return new Set(voiceIds.filter((id) => answered.has(id)))
}

/** Also of messages that stand further up than the list has been read. */
export const answeredEventIds = (messages: readonly ChatDisplayMessage[]): Set<string | undefined> =>
  new Set(
    messages
      .filter(({ role, assetNotice }) => role === 'assistant' && !assetNotice)
      .filter(({ content, storyCards }) => content.trim() || storyCards?.length)
      .map(({ replyToUserMessageEventId }) => replyToUserMessageEventId),
  )

const FIVE_MINUTES_MS = 300_000

/** Whether a row has its time above it. */
export function showsChatTime({ timestamp }: { timestamp: number }, previous?: { timestamp: number }): boolean {
  if (!previous || timestamp - previous.timestamp >= FIVE_MINUTES_MS) return true
  return new Date(timestamp).toDateString() !== new Date(previous.timestamp).toDateString()
}
