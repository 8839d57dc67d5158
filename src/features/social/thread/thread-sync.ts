import { computed, onScopeDispose, shallowRef, watch } from 'vue'
import { chineseTextOr } from '@/lib/chinese-text'
import { fetchMessages, markConversationRead } from '../inbox/inbox-api'
import { knownReads } from '../inbox/known-reads'
import { createConversationMemory } from './conversation-memory'
import type { Outbox } from './outbox'
import { applyReadMark, createChatThreadState, mergeMessagePage, nextThreadStep, type ThreadStep } from './thread-state'

/** Why the thread is read. What somebody has asked for is answered in words. */
type Cause = 'poll' | 'open' | 'more' | 'sent' | 'refresh'

const POLL_MS = 5000
const LONGEST_POLL_MS = 60_000
const MOST_FAILURES = 4
/** A message that was sent has to appear soon. */
const AWAITED_MS = 1000

/** So long a thread is kept back until its newest message is there. Then one sees how far it has come. */
const OPENING_MS = 3000

const UNREADABLE = '消息暂时无法加载，请重试'
const TROUBLE: Partial<Record<Cause, string>> = {
  more: '加载更多消息失败，请重试',
  sent: '消息已获服务端确认，但回查暂时失败；可重试回查',
  refresh: '消息刷新失败，请重试',
}
const AWAITED_TROUBLE = '消息已获服务端确认，但回查暂时失败；可再次重试回查'
const STILL_AWAITED = '消息已获服务端确认，但服务端回查尚未包含该消息；可再次重试回查'

interface ThreadSyncOptions {
  conversationId: string
  outbox: Outbox
  /** The page is on the screen. */
  isShown: () => boolean
  /** Nobody else is signed in. */
  isCurrent: () => boolean
}

/** Nothing in it ever changes, so whoever comes back finds it as it was, and reads only what is new. */
const threadOf = createConversationMemory((conversationId) => shallowRef(createChatThreadState(conversationId)))

/** Keeps a thread in step with the server for as long as its page is open. `nextThreadStep` alone decides what it does. */
export function useThreadSync({ conversationId, outbox, isShown, isCurrent }: ThreadSyncOptions) {
  const thread = threadOf(conversationId)
  const isLoaded = shallowRef(thread.value.lastSequence > 0)
  /** Old messages would only run past before the newest one is there. */
  const isOpening = shallowRef(thread.value.nextCursor !== null)
  const openingTimer = setTimeout(() => void (isOpening.value = false), OPENING_MS)
  const notice = shallowRef('')
  const underWay = shallowRef<{ step: ThreadStep; own: AbortController }>()
  const due = shallowRef<Cause | null>('open')
  let toldSequence = 0
  let failures = 0
  let timer: ReturnType<typeof setTimeout> | undefined

  const isAwaiting = (): boolean => outbox.state.awaitedSequence !== null

  function goOn(): void {
    clearTimeout(timer)
    if (!isCurrent()) return
    const step = nextThreadStep({
      underWay: underWay.value?.step ?? null,
      isMessageReady: outbox.state.pending?.phase === 'ready',
      isShown: isShown(),
      isReadDue: due.value !== null,
      lastSequence: thread.value.lastSequence,
      toldSequence,
    })
    if (step) void take(step)
    if (isShown() && due.value === null) pollLater()
  }

  function pollLater(): void {
    const pause = isAwaiting() ? AWAITED_MS : Math.min(LONGEST_POLL_MS, POLL_MS * 2 ** failures)
    timer = setTimeout(() => ask('poll'), pause)
  }

  function ask(cause: Cause): void {
    if (cause !== 'poll' || due.value === null) due.value = cause
    goOn()
  }

  function giveUp(): void {
    underWay.value?.own.abort()
    underWay.value = undefined
  }

  async function take(step: ThreadStep): Promise<void> {
    giveUp()
    const own = new AbortController()
    underWay.value = { step, own }
    await STEPS[step](own.signal)
    if (own.signal.aborted) return
    underWay.value = undefined
    goOn()
  }

  async function send(): Promise<void> {
    notice.value = ''
    await outbox.deliver()
  }

  async function read(signal: AbortSignal): Promise<void> {
    const page = await fetchMessages({ conversationId, afterSequence: thread.value.lastSequence, signal })
    if (signal.aborted || !isCurrent()) return
    const merged = page.ok ? mergeMessagePage(thread.value, page.data) : page
    const cause = due.value ?? 'poll'
    if (!page.ok || !merged.ok) {
      isOpening.value = false
      due.value = null
      return tellTrouble(cause, merged.ok ? '' : merged.message)
    }
    thread.value = merged.data
    isLoaded.value = true
    failures = 0
    toldSequence = merged.data.readThroughSequence
    outbox.show(merged.data.lastSequence)
    if (page.data.items.length > 0 && page.data.nextCursor !== null) return
    isOpening.value = false
    due.value = null
    notice.value = isAwaiting() ? missingText(cause) : ''
  }

  function tellTrouble(cause: Cause, message: string): void {
    if (cause === 'poll' || cause === 'open') failures = Math.min(MOST_FAILURES, failures + 1)
    // Nobody has asked for it, and the next one may work.
    if (cause === 'poll' && isLoaded.value) return
    notice.value =
      cause === 'refresh' && isAwaiting() ? AWAITED_TROUBLE : (TROUBLE[cause] ?? chineseTextOr(message, UNREADABLE))
  }

  const missingText = (cause: Cause): string => {
    if (cause === 'refresh') return STILL_AWAITED
    return cause === 'sent' ? (TROUBLE.sent ?? '') : notice.value
  }

  async function mark(signal: AbortSignal): Promise<void> {
    toldSequence = thread.value.lastSequence
    // If the server doesn't hear of it now, it is told again with the next badge.
    knownReads.see(conversationId, toldSequence)
    const result = await markConversationRead({ conversationId, throughSequence: toldSequence })
    if (!isCurrent()) return
    if (result.ok) thread.value = applyReadMark(thread.value, result.data.throughSequence)
    else if (!signal.aborted) notice.value = chineseTextOr(result.message, '服务端已读位置不合法')
  }

  const STEPS = { send, read, mark }

  watch(
    isShown,
    (shown) => {
      if (shown) return ask('poll')
      clearTimeout(timer)
      // A message goes on its way, whoever looks.
      if (underWay.value?.step !== 'send') giveUp()
    },
    { immediate: true, flush: 'sync' },
  )
  // Also one that was sent before the page was left and opened again.
  watch(
    () => outbox.state.awaitedSequence,
    (sequence) => sequence !== null && ask('sent'),
    { flush: 'sync' },
  )
  onScopeDispose(() => {
    clearTimeout(openingTimer)
    clearTimeout(timer)
    giveUp()
  })

  return {
    thread,
    isLoaded,
    isOpening,
    notice,
    isReading: computed(() => underWay.value?.step === 'read'),
    /** More was announced, or asked for. */
    isReadingOn: computed(() => due.value !== null && due.value !== 'poll' && isLoaded.value),
    goOn,
    refresh: () => ask('refresh'),
    loadMore: () => ask('more'),
  }
}
