import type { HistoryItem } from '../api/chat-records'
import { markdownOf } from '../messages/assistant-replies'
import { bindCreationDeliveries } from '../messages/delivery-binding'
import type { ChatDisplayMessage } from '../messages/display-message'
import { decodeProposalRef } from './proposal-ref'

/** Lets a page turn some messages, such as spoken ones, into rows of its own. */
export type HistoryItemMapper = (item: HistoryItem) => ChatDisplayMessage | null

/** A message of the history as rows. One that is shown already keeps the id of its row, so nothing is drawn anew. */
export function historyItemToMessages(
  item: HistoryItem,
  mapItem?: HistoryItemMapper,
  shown: readonly ChatDisplayMessage[] = [],
): ChatDisplayMessage[] {
  const row = mapItem?.(item) ?? textRow(item)
  const message: ChatDisplayMessage = {
    ...row,
    id: knownIdOf(item, row, shown) ?? row.id,
    inputAttemptId: item.inputAttemptId ?? row.inputAttemptId,
    nativeWritingProposalRef: decodeProposalRef(item.nativeWritingProposalRef),
    creationDeliveryState: item.creationDeliveryState,
    creationAnswerState: item.creationAnswerState,
    assetPresentation: item.assetPresentation,
    source: item.source,
  }
  return bindCreationDeliveries([message], item.creationDeliveryState)
}

function textRow(item: HistoryItem): ChatDisplayMessage {
  const { role, text, seq, userMessageEventId } = item
  return {
    id: userMessageEventId ? `user-event-${userMessageEventId}` : `seq-${seq}`,
    role,
    content: text,
    timestamp: Date.parse(item.createdAt),
    seq,
    userMessageEventId,
    replyToUserMessageEventId: item.replyToUserMessageEventId,
    readAloudRef: item.readAloudRef,
    ...markdownOf(text),
  }
}

/** The id under which the list shows a message from the moment it is sent, or its reply from the first word. */
function knownIdOf(
  { role, seq, userMessageEventId, clientRequestId }: HistoryItem,
  row: ChatDisplayMessage,
  shown: readonly ChatDisplayMessage[],
): string | undefined {
  if (role === 'assistant') return shown.find((other) => other.role === role && other.seq === seq)?.id
  const isSame = (other: ChatDisplayMessage): boolean =>
    other.role === 'user' && other.userMessageEventId === userMessageEventId
  const known = userMessageEventId ? shown.find(isSame)?.id : undefined
  return known ?? (clientRequestId && !row.voice ? `u-${clientRequestId}` : undefined)
}
