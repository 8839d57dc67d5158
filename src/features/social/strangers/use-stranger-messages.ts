/*
 * Fetches the conversations with strangers and turns them into message rows for one page, bound to
 * the sign-in under which they were read. Loading the page runs `admit`, which takes hold of the
 * session and starts `load`; showing the page and session changes run `check`, which empties
 * everything through `lockOut` when that session is over. The counter `lastLoad` is shared by
 * `load` and `lockOut`, so an answer that has been overtaken is dropped. The rows are worked out
 * from the raw conversations, the known reads and the page's clock.
 */
import { computed, onScopeDispose, ref, shallowRef } from 'vue'
import { captureSessionCurrency, readSessionOwner, subscribeSessionChanges } from '@/features/account/session-currency'
import { requireConsumerSession } from '@/features/account/session-guard'
import { firstCharacter } from '@/lib/avatar-fallback'
import { chineseTextOr } from '@/lib/chinese-text'
import { currentRouteForRedirect } from '@/lib/routes/login-redirect'
import { onPersonBlocked } from '@/features/support/blocked-people'
import { usePageClock } from '@/platform/page-clock'
import { onLoad, onShow, onUnload, usePage } from '@/platform/page-host'
import { fetchConversations } from '../inbox/inbox-api'
import { EMPTY_HUB } from '../inbox/inbox-hub'
import type { ConversationSummary } from '../inbox/inbox-records'
import { inboxFailure } from '../inbox/inbox-result'
import { conversationPreview, formatHubTime } from '../inbox/inbox-texts'
import { knownReads } from '../inbox/known-reads'
import type { MessageRow } from '../notifications/message-row'

const NOT_SIGNED_IN = '请验证登录后查看陌生人私信。'
const CHANGED = '登录状态已变化，请验证登录后重新查看。'
const REFUSED = '当前无法查看陌生人私信，请验证登录后重试。'
const FAILED = '消息暂不可用，请重试'

/**
 * A missing or unreadable date counts as 0, so such a conversation sorts last and never puts NaN
 * into the comparison.
 */
const timeOf = ({ lastMessageAt }: ConversationSummary): number => Date.parse(lastMessageAt ?? '') || 0

function toRow(conversation: ConversationSummary, now: number): MessageRow {
  const { conversationId: id, peer, lastMessageAt, unreadCount } = conversation
  return {
    id,
    unreadCount,
    title: peer?.displayName ?? '陌生人',
    avatar: firstCharacter(peer?.displayName ?? '陌'),
    avatarUrl: peer?.avatarUrl,
    detail: conversationPreview(conversation),
    time: formatHubTime(lastMessageAt, now),
    action: '查看',
    target: `chat-thread?conversationId=${encodeURIComponent(id)}`,
  }
}

/**
 * Messages of people whom one doesn't know. They are shown only as long as the same sign-in lasts: any other takes them off
 * the screen until somebody asks for them again. Call it in the page's setup.
 */
export function useStrangerMessages() {
  const page = usePage()
  const now = usePageClock()
  const isAllowed = ref(false)
  /** Stands in place of the list. */
  const recovery = ref('')
  const conversations = shallowRef<readonly ConversationSummary[]>([])
  // Starts as "load" so that the page shows itself as loading before `admit` has run.
  const running = ref<'load' | 'pull' | null>('load')
  const error = ref('')
  let isSameSession = captureSessionCurrency()
  let lastLoad = 0

  function lockOut(text: string): void {
    // Makes the number of a load under way stale, so its answer can't refill the list that is
    // emptied here.
    lastLoad += 1
    isAllowed.value = false
    recovery.value = text
    conversations.value = []
    error.value = ''
    running.value = null
  }

  function check(): void {
    if (isSameSession() && readSessionOwner()) return
    // Takes hold of the new session at once; otherwise the next check would find the old one ended
    // again.
    isSameSession = captureSessionCurrency()
    lockOut(CHANGED)
  }

  async function load(kind: 'load' | 'pull' = 'load'): Promise<void> {
    check()
    if (!isAllowed.value) return
    const own = (lastLoad += 1)
    running.value = kind
    error.value = ''
    const result = await fetchConversations().catch(() => inboxFailure('unknown', FAILED, true))
    // The session may have changed during the wait. `check` then locks out and raises `lastLoad`,
    // so the next line drops the answer.
    check()
    if (own !== lastLoad) return
    running.value = null
    if (result.ok) conversations.value = result.data.strangerItems
    else if (result.kind === 'forbidden') lockOut(REFUSED)
    else error.value = chineseTextOr(result.message, FAILED)
  }

  /** Guests are led to the sign-in. */
  function admit(): void {
    isSameSession = captureSessionCurrency()
    if (!requireConsumerSession(currentRouteForRedirect(page)) || !readSessionOwner()) return lockOut(NOT_SIGNED_IN)
    recovery.value = ''
    isAllowed.value = true
    void load()
  }

  onLoad(admit)
  onShow(check)
  onScopeDispose(subscribeSessionChanges(check))
  onScopeDispose(
    onPersonBlocked(({ userId = '' }) => {
      // Takes them off the screen without waiting for the server.
      conversations.value = conversations.value.filter(({ participantIds }) => !participantIds.includes(userId))
      // The list that is under way may still hold them.
      if (running.value) void load(running.value)
    }),
  )
  onUnload(() => lockOut(''))

  const rows = computed(() => {
    // Read for its effect alone: the rows now depend on it, and are worked out again when the
    // known reads change.
    void knownReads.revision.value
    const { strangerConversations } = knownReads.apply({ ...EMPTY_HUB, strangerConversations: conversations.value })
    return [...strangerConversations]
      .sort((one, other) => timeOf(other) - timeOf(one))
      .map((conversation) => toRow(conversation, now.value))
  })

  return {
    isAllowed,
    recovery,
    rows,
    error,
    loading: computed(() => running.value === 'load'),
    refreshing: computed(() => running.value === 'pull'),
    refresh: (isPulled: boolean) => load(isPulled ? 'pull' : 'load'),
    // Does nothing while the list is allowed, so repeated taps start no second load.
    verify: (): void => void (isAllowed.value || admit()),
  }
}
