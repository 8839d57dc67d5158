import { getAccountState } from '@/features/account/account-state'
import type { InboxHubSnapshot } from './inbox-hub'
import type { ConversationSummary } from './inbox-records'
import { truncateCodePoints } from './inbox-texts'
import { outboxes, type PendingThreadMessage } from './outbox'
import { partners } from './partners'

const MOST_PREVIEW_CHARACTERS = 120

type Said = Pick<ConversationSummary, 'latestMessage' | 'lastMessageAt'>

function saidLast({ text, saidAt }: PendingThreadMessage, { lastMessageAt }: Partial<Said> = {}): Said {
  const preview = truncateCodePoints(text, MOST_PREVIEW_CHARACTERS) ?? ''
  // A phone whose clock is slow must not put its own words below older ones.
  const isLater = Date.parse(lastMessageAt ?? '') > Date.parse(saidAt)
  return { latestMessage: { kind: 'text', text: preview }, lastMessageAt: isLater ? lastMessageAt : saidAt }
}

const isListed = ({ phase, sequence }: PendingThreadMessage, lastSequence: number): boolean =>
  phase === 'sent' && sequence <= lastSequence

/** The last words that somebody has said in each conversation, as far as they are leaving or have left. */
function readOutgoing(): Map<string, PendingThreadMessage> {
  const outgoing = new Map<string, PendingThreadMessage>()
  for (const [conversationId, { state }] of outboxes.all()) {
    const last = state.messages.filter(({ phase }) => phase !== 'refused' && phase !== 'paused').at(-1)
    if (last) outgoing.set(conversationId, last)
  }
  return outgoing
}

/** Null for a talk that the server has hidden, as with somebody who was blocked. */
function newTalk(
  conversationId: string,
  message: PendingThreadMessage,
  { conversationsAskedAtMs }: InboxHubSnapshot,
): ConversationSummary | null {
  const [ownId, partner] = [getAccountState().getAccountId(), partners.find(conversationId)?.value]
  if (!ownId || !partner || outboxes.find(conversationId)?.isHidden(conversationsAskedAtMs)) return null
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
    const message = outgoing.get(conversation.conversationId)
    outgoing.delete(conversation.conversationId)
    const isNews = message && !isListed(message, conversation.lastSequence)
    return isNews ? { ...conversation, ...saidLast(message, conversation) } : conversation
  }
  const conversations = hub.conversations.map(renew)
  const strangerConversations = hub.strangerConversations.map(renew)
  const added = [...outgoing].map(([conversationId, message]) => newTalk(conversationId, message, hub))
  return { ...hub, strangerConversations, conversations: [...conversations, ...added.filter((one) => one !== null)] }
}
