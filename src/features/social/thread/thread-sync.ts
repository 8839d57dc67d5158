import { computed, onScopeDispose, shallowRef, watch } from 'vue'
import { chineseTextOr } from '@/lib/chinese-text'
import { createConversationMemory } from '../inbox/conversation-memory'
import { fetchMessages, markConversationRead } from '../inbox/inbox-api'
import { findListed } from '../inbox/inbox-lists'
import type { MessagePage } from '../inbox/inbox-pages'
import { knownReads } from '../inbox/known-reads'
import type { Outbox } from '../inbox/outbox'
import { createChatThreadState, mergeMessagePage, nextThreadStep, skipToEnd, type ThreadStep } from './thread-state'

/** Why the thread is read. What somebody has asked for is answered in words. */
type Cause = 'poll' | 'open' | 'refresh'

const POLL_MS = 5000
const LONGEST_POLL_MS = 60_000
const MOST_FAILURES = 4
/** A message that was sent has to appear soon. */
const AWAITED_MS = 1000

/** So long a thread is kept back until its newest message is there. Then one sees how far it has come. */
const OPENING_MS = 3000

interface ThreadSyncOptions {
  conversationId: string
  outbox: Outbox
  /** The page is on the screen. */
  isShown: () => boolean
  /** Nobody else is signed in. */
  isCurrent: () => boolean
}

/** Messages never change, so a thread that is opened again shows what it had, and reads only what is new. */
const threads = createConversationMemory((conversationId) => shallowRef(createChatThreadState(conversationId)))

/** Keeps a thread in step with the server for as long as its page is open. `nextThreadStep` alone decides what it does. */
export function useThreadSync({ conversationId, outbox, isShown, isCurrent }: ThreadSyncOptions) {
  const thread = threads.of(conversationId)
  const isLoaded = shallowRef(thread.value.items.length > 0)
  /** Old messages would only run past before the newest one is there. */
  const isOpening = shallowRef(thread.value.nextCursor !== null)
  const openingTimer = setTimeout(() => void (isOpening.value = false), OPENING_MS)
  const notice = shallowRef('')
  const reading = shallowRef<AbortController>()
  const due = shallowRef<Cause | null>('open')
  /** How far the talk has stood on a shown page. */
  const seenSequence = shallowRef(0)
  let sequenceInSight = 0
  let toldSequence = findListed(conversationId)?.readThroughSequence ?? 0
  let failures = 0
  let timer: ReturnType<typeof setTimeout> | undefined

  /** Of a message that the server has, but that no page has shown yet. */
  const awaitedSequence = computed(() => {
    const last = Math.max(0, ...outbox.state.messages.map(({ sequence }) => sequence))
    return last > thread.value.lastSequence ? last : 0
  })

  function goOn(): void {
    clearTimeout(timer)
    if (!isCurrent()) return
    if (isShown()) seenSequence.value = Math.max(seenSequence.value, sequenceInSight)
    for (let step = findStep(); step; step = findStep()) STEPS[step]()
    if (isShown() && due.value === null) pollLater()
  }

  const findStep = (): ThreadStep | null =>
    nextThreadStep({
      isShown: isShown(),
      isReading: reading.value !== undefined,
      isReadDue: due.value !== null,
      seenSequence: seenSequence.value,
      toldSequence,
    })

  function pollLater(): void {
    const pause = awaitedSequence.value ? AWAITED_MS : Math.min(LONGEST_POLL_MS, POLL_MS * 2 ** failures)
    timer = setTimeout(() => ask('poll'), pause)
  }

  function ask(cause: Cause): void {
    if (cause !== 'poll' || due.value === null) due.value = cause
    goOn()
  }

  function giveUp(): void {
    reading.value?.abort()
    reading.value = undefined
  }

  async function read(): Promise<void> {
    const { signal } = (reading.value = new AbortController())
    const start = skipToEnd(thread.value, findListed(conversationId)?.lastSequence ?? 0)
    const page = await fetchMessages({ conversationId, afterSequence: start.lastSequence, signal })
    if (signal.aborted || !isCurrent()) return
    reading.value = undefined
    // An older page may have come meanwhile.
    const isNewBeginning = start.lastSequence > thread.value.lastSequence
    const merged = page.ok ? mergeMessagePage(isNewBeginning ? start : thread.value, page.data) : page
    if (page.ok && merged.ok) {
      thread.value = merged.data
      takeIn(page.data)
    } else tellTrouble(merged.ok ? '' : merged.message)
    goOn()
  }

  function takeIn({ items, nextCursor }: MessagePage): void {
    isLoaded.value = true
    failures = 0
    outbox.recognise(items, thread.value.lastSequence)
    // More was announced: it is read at once.
    if (items.length > 0 && nextCursor !== null) return
    isOpening.value = false
    due.value = null
    notice.value = ''
  }

  function tellTrouble(message: string): void {
    const cause = due.value
    isOpening.value = false
    due.value = null
    if (cause === 'refresh') notice.value = '消息刷新失败，请重试'
    else failures = Math.min(MOST_FAILURES, failures + 1)
    // Nobody has asked for a poll, and the next one may work.
    if (!isLoaded.value) notice.value = chineseTextOr(message, '消息暂时无法加载，请重试')
  }

  function mark(): void {
    toldSequence = seenSequence.value
    // If the server doesn't hear of it now, it is told again with the next badge.
    knownReads.see(conversationId, toldSequence)
    void markConversationRead({ conversationId, throughSequence: toldSequence })
  }

  const STEPS = { read: () => void read(), mark }

  watch(
    isShown,
    (shown) => {
      if (shown) return ask('poll')
      clearTimeout(timer)
      giveUp()
    },
    { immediate: true, flush: 'sync' },
  )
  watch(awaitedSequence, (sequence, before) => sequence > before && ask('poll'), { flush: 'sync' })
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
    isReading: computed(() => reading.value !== undefined),
    seenSequence,
    /** The newest message is in sight on the screen, or 0, which may be covered by another page. */
    see(sequence: number): void {
      sequenceInSight = sequence
      goOn()
    },
    refresh: () => ask('refresh'),
  }
}
