/*
 * Joins the parts of one conversation into a single object for its page. The sync supplies the
 * `thread` ref, older pages are merged into the same ref, and the outbox holds what this person
 * has said until the thread has caught up with it. The partner's name comes from the inbox lists
 * or, where they have none, from the public profile. The account key is read once at the start and
 * compared again after waits, so an answer that arrives after a change of account is dropped.
 */
import { computed, shallowRef, watch } from 'vue'
import { keptText } from '@/features/account/kept-words'
import { getConsumerLoginIdentity } from '@/features/account/login-identity'
import { fetchPublicProfile } from '@/features/consume/content/public-profile'
import { chineseTextOr } from '@/lib/chinese-text'
import { waysFromHere } from '@/platform/page-host'
import { redeemWatchPartyInvite } from '../inbox/inbox-api'
import { findListed, inboxLists } from '../inbox/inbox-lists'
import type { ConversationPeer, ThreadMessage } from '../inbox/inbox-records'
import { outboxes } from '../inbox/outbox'
import { partners } from '../inbox/partners'
import { inboxAccountKey } from '../inbox/read-confirmations'
import { useThreadSync } from './thread-sync'
import { useOlderMessages } from './use-older-messages'

/** One conversation, for the person who is signed in now. `isShown` says whether its page is on the screen. */
export function useChatThread(conversationId: string, isShown: () => boolean) {
  const accountKey = inboxAccountKey()
  // Without an account the key is '', which never counts as current, even when it still equals the
  // present one.
  const isCurrent = (): boolean => accountKey !== '' && inboxAccountKey() === accountKey
  const outbox = outboxes.of(conversationId)
  const draft = keptText('message-draft', () => conversationId)
  outbox.list(findListed(conversationId)?.lastSequence ?? 0)
  // An empty id makes the page count as hidden for the sync, however visible it is.
  const sync = useThreadSync({ conversationId, outbox, isCurrent, isShown: () => conversationId !== '' && isShown() })
  const { thread } = sync
  const older = useOlderMessages(thread, outbox, isCurrent)
  // The id of the invitation being redeemed, and at the same time the lock against a second tap;
  // '' means none.
  const redeemingMessageId = shallowRef('')
  /** Why an invitation didn't open. No poll takes it away before it was read. */
  const refusal = shallowRef('')

  const partner = partners.of(conversationId)
  // When the lists have no entry for this conversation, the partner already known is kept and not
  // overwritten with nothing.
  watch(
    () => findListed(conversationId)?.peer,
    (peer) => void (partner.value = peer ?? partner.value),
    { immediate: true },
  )
  const identity = getConsumerLoginIdentity()
  /** Nobody has to be told what they have said themselves. */
  const isNews = ({ sequence, senderId }: ThreadMessage): boolean =>
    sequence > sync.seenSequence.value && senderId !== identity?.userId
  // A partner without a display name gives null. That is how a partner of whom only the id is
  // known gets looked up below.
  const peer = computed((): ConversationPeer | null => {
    const { userId = '', displayName, avatarUrl = null } = partner.value ?? {}
    return displayName ? { userId, displayName, avatarUrl } : null
  })
  /** A conversation without messages still names the partner. */
  async function namePartner(userId: string): Promise<void> {
    const result = await fetchPublicProfile(userId)
    // The lists may have named the partner during the wait, and their name then wins over the
    // profile's.
    if (!result.ok || !isCurrent() || peer.value) return
    const { displayName, avatarUrl } = result.data
    if (displayName) partner.value = { userId, displayName, avatarUrl }
  }
  if (partner.value && !peer.value) void namePartner(partner.value.userId)
  // Before its first message, a conversation stands in no list.
  watch(
    () => conversationId !== '' && !findListed(conversationId) && thread.value.lastSequence,
    (lastSequence) => lastSequence !== false && void listAnew(lastSequence > 0),
    { immediate: true },
  )
  // A `lastSequence` of 0 arrives here as false and one of 3 as true; only with messages can a
  // second refresh follow.
  async function listAnew(hasMessages: boolean): Promise<void> {
    await inboxLists.refresh()
    // The lists that were under way may be older than the first message.
    if (hasMessages && !findListed(conversationId)) void inboxLists.refresh()
  }

  async function redeemInvite(messageId: string): Promise<void> {
    if (redeemingMessageId.value || !isCurrent()) return
    redeemingMessageId.value = messageId
    const ways = waysFromHere()
    refusal.value = ''
    const result = await redeemWatchPartyInvite(messageId)
    // Released before the checks below, or an answer to a hidden page would leave the invitations
    // locked.
    redeemingMessageId.value = ''
    // Someone who has left the page is neither taken to the room nor shown a refusal.
    if (!isCurrent() || !isShown()) return
    if (result.ok) void ways.open('/pages/social/watch-room', { partyId: result.data.partyId })
    else refusal.value = chineseTextOr(result.message, '共看邀请兑换结果未知，请重试')
  }

  // A sent message stays in `outgoing` until the thread reaches it: at a `lastSequence` of 7, one
  // with sequence 8 is still there and one with 7 is gone, so none shows twice.
  return {
    identity,
    messages: computed(() => (sync.isOpening.value ? [] : thread.value.items)),
    /** What was said here and isn't among them yet. */
    outgoing: computed(() =>
      outbox.state.messages.filter(({ phase, sequence }) => phase !== 'sent' || sequence > thread.value.lastSequence),
    ),
    idAt: outbox.idAt,
    isOpening: computed(
      () => conversationId !== '' && (sync.isOpening.value || (!sync.isLoaded.value && sync.isReading.value)),
    ),
    isLoaded: sync.isLoaded,
    isReading: sync.isReading,
    peer,
    /** Newer messages stand below what somebody reads. */
    hasNews: computed(() => thread.value.items.some(isNews)),
    see: sync.see,
    canLoadMore: computed(() => thread.value.beginsAfter > 0),
    isLoadingMore: older.isReading,
    hasFailedToLoadMore: older.hasFailed,
    loadMore: older.readOlder,
    redeemingMessageId,
    draft,
    status: computed(() => {
      if (!conversationId) return '会话链接不完整，请从消息列表重新进入'
      // A refusal is seen once the sync has no notice of its own.
      return sync.notice.value || refusal.value
    }),
    sendText(text: string): void {
      // Returning here leaves the draft untouched, so the words aren't lost.
      if (!conversationId || !isCurrent()) return
      refusal.value = ''
      outbox.say(text)
      draft.value = ''
    },
    sendAgain: outbox.sendAgain,
    takeBack(clientMessageId: string): void {
      // The text taken back goes before what has been typed since: 'one' and 'two' become 'one
      // two'. Blank parts are left out, so no stray space appears.
      draft.value = [outbox.takeBack(clientMessageId), draft.value].filter((text) => text.trim()).join(' ')
    },
    refresh(): void {
      refusal.value = ''
      sync.refresh()
    },
    redeemInvite,
  }
}
