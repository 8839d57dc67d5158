import { getAccountState } from '@/features/account/account-state'
import { ageMs, serverTimeOf } from '@/platform/clock'
import type { InboxHubSnapshot } from './inbox-hub'
import type { ConversationSummary } from './inbox-records'
import { truncateCodePoints } from './inbox-texts'
import { NOT_SENT, outboxes, type PendingThreadMessage } from './outbox'
import { partners } from './partners'

const MOST_PREVIEW_CHARACTERS = 120

type Said = Pick<ConversationSummary, 'latestMessage' | 'lastMessageAt'>

/** It doesn't leave by itself any more. */
const hasStopped = ({ phase }: PendingThreadMessage): boolean => phase === 'refused' || phase === 'paused'

/** By the server's clock, as all that others have said. */
function saidAtMs({ phase, saidAt }: PendingThreadMessage): number {
  const stampMs = Date.parse(saidAt)
  return phase === 'sent' ? stampMs : serverTimeOf(Date.now() - ageMs(stampMs))
}

/** Of words that have stopped the row says so: their writer may have left the talk before. */
function saidLast(message: PendingThreadMessage, { lastMessageAt }: Partial<Said> = {}): Said {
  const { text } = message
  const preview = hasStopped(message) ? NOT_SENT : (truncateCodePoints(text, MOST_PREVIEW_CHARACTERS) ?? '')
  // Nobody's own words stand below older ones, though the server's time is known only to the second.
  const atMs = Math.max(saidAtMs(message), Date.parse(lastMessageAt ?? '') || 0)
  return { latestMessage: { kind: 'text', text: preview }, lastMessageAt: new Date(atMs).toISOString() }
}

function isNews(message: PendingThreadMessage, { lastSequence, lastMessageAt }: ConversationSummary): boolean {
  if (hasStopped(message)) return !(Date.parse(lastMessageAt ?? '') > saidAtMs(message))
  return message.phase !== 'sent' || message.sequence > lastSequence
}

/** What somebody has said in each conversation, as long as the lists may lack it. */
function readOutgoing(): Map<string, readonly PendingThreadMessage[]> {
  const all = outboxes.all().map(([conversationId, { state }]) => [conversationId, state.messages] as const)
  return new Map(all.filter(([, messages]) => messages.length > 0))
}

/** Null for a talk that the server has hidden, as with somebody who was blocked, and for one of which nothing leaves. */
function newTalk(
  conversationId: string,
  messages: readonly PendingThreadMessage[],
  { conversationsAskedAtMs }: InboxHubSnapshot,
): ConversationSummary | null {
  const [ownId, partner] = [getAccountState().getAccountId(), partners.find(conversationId)?.value]
  const message = messages.filter((one) => !hasStopped(one)).at(-1)
  if (!ownId || !partner || !message || outboxes.find(conversationId)?.isHidden(conversationsAskedAtMs)) return null
  const { userId, displayName, avatarUrl = null } = partner
  return {
    conversationId,
    participantIds: [ownId, userId],
    folded: false,
    lastSequence: 0,
    readThroughSequence: 0,
    unreadCount: 0,
    ...(displayName && { peer: { userId, displayName, avatarUrl } }),
    ...saidLast(message),
  }
}

/** One's own words stand in the list as soon as they are said, and so does a talk that begins with them. */
export function withOutgoing(hub: InboxHubSnapshot): InboxHubSnapshot {
  const outgoing = readOutgoing()
  if (outgoing.size === 0) return hub
  const renew = (conversation: ConversationSummary): ConversationSummary => {
    const message = outgoing.get(conversation.conversationId)?.at(-1)
    outgoing.delete(conversation.conversationId)
    const hasNews = message && isNews(message, conversation)
    return hasNews ? { ...conversation, ...saidLast(message, conversation) } : conversation
  }
  const conversations = hub.conversations.map(renew)
  const strangerConversations = hub.strangerConversations.map(renew)
  const added = [...outgoing].map(([conversationId, messages]) => newTalk(conversationId, messages, hub))
  return { ...hub, strangerConversations, conversations: [...conversations, ...added.filter((one) => one !== null)] }
}
