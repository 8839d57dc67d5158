import { sameCanonical } from '@/lib/canonical'
import type { MessagePage } from '../inbox/inbox-pages'
import type { ThreadMessage } from '../inbox/inbox-records'

/** What two people have said to each other, as far as it was read. */
export interface ChatThreadState {
  conversationId: string
  /** In the order in which it was said. */
  items: readonly ThreadMessage[]
  lastSequence: number
  /** Where the next page begins. Null: nothing came after the last one. */
  nextCursor: number | null
  /** How far the server has confirmed as read. */
  readThroughSequence: number
}

export const createChatThreadState = (conversationId: string): ChatThreadState => ({
  conversationId,
  items: [],
  lastSequence: 0,
  nextCursor: 0,
  readThroughSequence: 0,
})

type Merged =
  | { ok: true; data: ChatThreadState }
  | { ok: false; reason: 'conversation_mismatch' | 'message_mutated' | 'sequence_collision'; message: string }

/** Nothing that was said ever changes. A page that says otherwise is left out as a whole. */
export function mergeMessagePage(state: ChatThreadState, { items, nextCursor }: MessagePage): Merged {
  if (items.length === 0 && nextCursor === state.nextCursor) return { ok: true, data: state }
  const known = new Map(state.items.map((item) => [item.messageId, item]))
  const bySequence = new Map(state.items.map((item) => [item.sequence, item]))
  for (const item of items) {
    if (item.conversationId !== state.conversationId) {
      return { ok: false, reason: 'conversation_mismatch', message: '补拉消息属于其他会话' }
    }
    const same = known.get(item.messageId)
    if (same && !sameCanonical(same, item)) {
      return { ok: false, reason: 'message_mutated', message: '重复消息内容发生变化' }
    }
    if (!same && bySequence.has(item.sequence)) {
      return { ok: false, reason: 'sequence_collision', message: '消息序号冲突' }
    }
    known.set(item.messageId, same ?? item)
    bySequence.set(item.sequence, same ?? item)
  }
  const sorted = [...bySequence.values()].sort((one, other) => one.sequence - other.sequence)
  return { ok: true, data: { ...state, items: sorted, lastSequence: sorted.at(-1)?.sequence ?? 0, nextCursor } }
}

/** The server may know of a later mark, from another phone. Marks never go back. */
export function applyReadMark(state: ChatThreadState, throughSequence: number): ChatThreadState {
  const mark = Math.min(throughSequence, state.lastSequence)
  return mark > state.readThroughSequence ? { ...state, readThroughSequence: mark } : state
}

/** In order: a later one overtakes an earlier one. */
const STEPS = ['mark', 'read', 'send'] as const
export type ThreadStep = (typeof STEPS)[number]

export interface ThreadFacts {
  /** What the thread is doing just now. */
  underWay: ThreadStep | null
  /** Somebody has tapped "send". */
  isMessageReady: boolean
  /** The page is on the screen. */
  isShown: boolean
  /** The thread opens, a poll is due, somebody asked for it, a sent message isn't there yet, or more was announced. */
  isReadDue: boolean
  lastSequence: number
  /** How far the server was told that it was read. */
  toldSequence: number
}

/** One step at a time, but a message waits for nobody: whatever it overtakes is given up, and is due again afterwards. */
export function nextThreadStep(facts: ThreadFacts): ThreadStep | null {
  const step = findStep(facts)
  const isFree = !step || !facts.underWay || STEPS.indexOf(step) > STEPS.indexOf(facts.underWay)
  return isFree ? step : null
}

function findStep({ isMessageReady, isShown, isReadDue, lastSequence, toldSequence }: ThreadFacts): ThreadStep | null {
  if (isMessageReady) return 'send'
  if (!isShown) return null
  if (isReadDue) return 'read'
  return lastSequence > toldSequence ? 'mark' : null
}
