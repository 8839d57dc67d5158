import { sameCanonical } from '@/lib/canonical'
import type { MessagePage } from '../inbox/inbox-pages'
import type { ThreadMessage } from '../inbox/inbox-records'

export const PAGE_SIZE = 50

/** What two people have said to each other, as far as it was read. */
export interface ChatThreadState {
  conversationId: string
  /** In the order in which it was said, without gaps. */
  items: readonly ThreadMessage[]
  /** So many older messages are missing above. */
  beginsAfter: number
  lastSequence: number
  /** Where the next page begins. Null: nothing came after the last one. */
  nextCursor: number | null
}

export const createChatThreadState = (conversationId: string, beginsAfter = 0): ChatThreadState => ({
  conversationId,
  items: [],
  beginsAfter,
  lastSequence: beginsAfter,
  nextCursor: beginsAfter,
})

/** A talk that has gone on for more than a page begins anew, near its end: nobody waits for all that was said before. */
export const skipToEnd = (state: ChatThreadState, listedSequence: number): ChatThreadState =>
  listedSequence - state.lastSequence > PAGE_SIZE
    ? createChatThreadState(state.conversationId, listedSequence - PAGE_SIZE)
    : state

type Merged =
  | { ok: true; data: ChatThreadState }
  | {
      ok: false
      reason: 'conversation_mismatch' | 'message_mutated' | 'sequence_collision' | 'sequence_regression'
      message: string
    }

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
  const lastSequence = sorted.at(-1)?.sequence ?? state.lastSequence
  return { ok: true, data: { ...state, items: sorted, lastSequence, nextCursor } }
}

/** Puts a page above what is there. It has to end where the thread begins. */
export function mergeOlderPage(state: ChatThreadState, { items }: MessagePage): Merged {
  const [first, last] = [items[0], items.at(-1)]
  if (!first || last?.sequence !== state.beginsAfter) {
    return { ok: false, reason: 'sequence_regression', message: '消息序号发生倒退' }
  }
  const merged = mergeMessagePage(state, { items, nextCursor: state.nextCursor })
  return merged.ok ? { ok: true, data: { ...merged.data, beginsAfter: first.sequence - 1 } } : merged
}

export interface ThreadFacts {
  /** The page is on the screen. */
  isShown: boolean
  isReading: boolean
  /** The thread opens, a poll is due, somebody asked for it, a sent message isn't there yet, or more was announced. */
  isReadDue: boolean
  /** How far the talk has stood on the screen. */
  seenSequence: number
  /** How far the server was told so. */
  toldSequence: number
}

export type ThreadStep = 'read' | 'mark'

/** A mark waits for nothing, and nothing waits for it. */
export function nextThreadStep(facts: ThreadFacts): ThreadStep | null {
  if (!facts.isShown) return null
  if (facts.seenSequence > facts.toldSequence) return 'mark'
  return facts.isReadDue && !facts.isReading ? 'read' : null
}
