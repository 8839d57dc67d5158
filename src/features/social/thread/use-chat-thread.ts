import { computed, shallowRef, watch } from 'vue'
import { getConsumerLoginIdentity } from '@/features/account/login-identity'
import { chineseTextOr } from '@/lib/chinese-text'
import { openPage } from '@/platform/page-host'
import { fetchPublicProfile } from '@/features/consume/content/public-profile'
import { fetchConversations, redeemWatchPartyInvite } from '../inbox/inbox-api'
import { readCountedLists } from '../inbox/inbox-badge'
import type { ConversationSummary } from '../inbox/inbox-records'
import { inboxAccountKey } from '../inbox/read-confirmations'
import { findPartnerId } from '../inbox/use-direct-conversation'
import { outboxOf } from './outbox'
import { useThreadSync } from './thread-sync'

/** One conversation, for whoever is signed in now. `isShown` says whether its page is on the screen. */
export function useChatThread(conversationId: string, isShown: () => boolean) {
  const accountKey = inboxAccountKey()
  const isCurrent = (): boolean => accountKey !== '' && inboxAccountKey() === accountKey
  const outbox = outboxOf(conversationId)
  outbox.recall()
  const sync = useThreadSync({ conversationId, outbox, isCurrent, isShown: () => conversationId !== '' && isShown() })
  const isThis = (conversation: ConversationSummary): boolean => conversation.conversationId === conversationId
  const listed = readCountedLists()
  const peer = shallowRef(
    [...(listed?.conversations ?? []), ...(listed?.strangerConversations ?? [])].find(isThis)?.peer,
  )
  const redeemingMessageId = shallowRef('')
  /** Why an invitation didn't open. No poll takes it away before it was read. */
  const refusal = shallowRef('')

  async function findPeer(): Promise<void> {
    const page = await fetchConversations()
    if (!page.ok || !isCurrent()) return
    peer.value = [...page.data.items, ...page.data.strangerItems].find(isThis)?.peer ?? peer.value
  }
  /** Whoever has written to nobody yet sees whom they write to. */
  async function namePartner(userId: string): Promise<void> {
    const result = await fetchPublicProfile(userId)
    if (!result.ok || !isCurrent()) return
    const { displayName, avatarUrl } = result.data
    if (displayName) peer.value ??= { userId, displayName, avatarUrl }
  }
  if (conversationId) void findPeer()
  const partnerId = findPartnerId(conversationId)
  if (partnerId && !peer.value) void namePartner(partnerId)
  // Before its first message, a conversation stands in no list.
  watch(
    () => outbox.state.awaitedSequence,
    (sequence) => sequence === 1 && void findPeer(),
  )

  /** It waits for its turn: people write again what they don't see. */
  const canSend = computed(() => {
    const { pending, awaitedSequence } = outbox.state
    return sync.isLoaded.value && awaitedSequence === null && (!pending || pending.phase === 'unknown')
  })

  async function redeemInvite(messageId: string): Promise<void> {
    if (redeemingMessageId.value || !isCurrent()) return
    redeemingMessageId.value = messageId
    refusal.value = ''
    const result = await redeemWatchPartyInvite(messageId)
    redeemingMessageId.value = ''
    if (!isCurrent() || !isShown()) return
    if (result.ok) void openPage('/pages/social/watch-room', { partyId: result.data.partyId })
    else refusal.value = chineseTextOr(result.message, '共看邀请兑换结果未知，请重试')
  }

  return {
    identity: getConsumerLoginIdentity(),
    thread: sync.thread,
    messages: computed(() => (sync.isOpening.value ? [] : sync.thread.value.items)),
    isOpening: computed(
      () => conversationId !== '' && (sync.isOpening.value || (!sync.isLoaded.value && sync.isReading.value)),
    ),
    isLoaded: sync.isLoaded,
    isReading: sync.isReading,
    isReadingOn: sync.isReadingOn,
    peer,
    canSend,
    canLoadMore: computed(() => sync.thread.value.lastSequence > 0 && sync.thread.value.nextCursor !== null),
    redeemingMessageId,
    draft: computed({ get: () => outbox.state.draft, set: outbox.write }),
    status: computed(() => {
      if (!conversationId) return '会话链接不完整，请从消息列表重新进入'
      return sync.notice.value || outbox.state.trouble || refusal.value
    }),
    sendText(text: string): void {
      if (!canSend.value || !isCurrent()) return
      refusal.value = ''
      outbox.say(text)
      sync.goOn()
    },
    refresh(): void {
      refusal.value = ''
      outbox.recall()
      sync.refresh()
    },
    loadMore: sync.loadMore,
    redeemInvite,
  }
}
