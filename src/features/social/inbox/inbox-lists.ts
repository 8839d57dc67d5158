import { computed } from 'vue'
import { fetchConversations } from './inbox-api'
import type { ConversationSummary } from './inbox-records'
import { createInboxSyncController } from './inbox-sync'
import { createInboxListSnapshots } from './list-snapshots'
import { fetchAllNotifications } from './notification-feed'
import { outboxes } from './outbox'
import { notificationAccountKey } from './read-confirmations'

/** What the server lists for the signed-in person. Badge, messages tab and chats all draw from it. */
export const inboxLists = createInboxSyncController({
  readAccountKey: notificationAccountKey,
  fetchConversations: () => fetchConversations(),
  fetchNotifications: () => fetchAllNotifications(),
  snapshot: createInboxListSnapshots(),
  onChange: tellOutboxes,
})

const listed = computed(() => {
  const { accountKey, hub } = inboxLists.snapshot()
  const conversations = [...hub.conversations, ...hub.strangerConversations]
  return { accountKey, byId: new Map(conversations.map((one) => [one.conversationId, one])) }
})

/** Nothing of somebody who was signed in before. */
function readListed(): ReadonlyMap<string, ConversationSummary> {
  const { accountKey, byId } = listed.value
  return accountKey === notificationAccountKey() ? byId : new Map()
}

export const findListed = (conversationId: string): ConversationSummary | undefined => readListed().get(conversationId)

/** The conversation with somebody, as far as it is listed. */
export const findListedWith = (userId: string): ConversationSummary | undefined =>
  [...readListed().values()].find(({ participantIds }) => participantIds.includes(userId))

function tellOutboxes(): void {
  for (const [conversationId, outbox] of outboxes.all()) outbox.list(findListed(conversationId)?.lastSequence ?? 0)
}
