import { shallowReactive, shallowReadonly } from 'vue'
import { chineseTextOr } from '@/lib/chinese-text'
import { createConversationClientMessageId } from '../inbox/client-message-id'
import { sendMessage } from '../inbox/inbox-api'
import { createConversationMemory } from './conversation-memory'

export interface PendingThreadMessage {
  /** The server keeps one message for each, however often it is sent. */
  clientMessageId: string
  text: string
  /** "unknown": the server may have it. */
  phase: 'ready' | 'sending' | 'unknown'
}

const UNKNOWN = '发送结果未知，请回查后重试'
const EARLIER_UNKNOWN = '上一条消息结果未知，请使用相同内容重试或等待服务端回查'

export type Outbox = ReturnType<typeof openOutbox>

/** What somebody is saying in one conversation. */
function openOutbox(conversationId: string, isCurrent: () => boolean) {
  const state = shallowReactive({
    draft: '',
    pending: null as PendingThreadMessage | null,
    /** Of a message that the server has, but that no page has shown yet. */
    awaitedSequence: null as number | null,
    /** Why the last message didn't leave. */
    trouble: '',
  })
  /**
   * By text, until the server has confirmed it: what was refused may have arrived before. From then on the same words are a
   * new message.
   */
  const ids = new Map<string, string>()
  /** It leaves once it is known what became of the one before it. */
  let nextText: string | undefined

  function messageOf(text: string): PendingThreadMessage {
    const clientMessageId = ids.get(text) ?? createConversationClientMessageId({ conversationId })
    ids.set(text, clientMessageId)
    return { clientMessageId, text, phase: 'ready' }
  }

  /** Gives what leaves right after it. */
  async function attempt(message: PendingThreadMessage): Promise<PendingThreadMessage | null> {
    const { clientMessageId, text } = message
    state.pending = { ...message, phase: 'sending' }
    const result = await sendMessage({ conversationId, clientMessageId, kind: 'text', text })
    const following = nextText
    nextText = undefined
    if (result.ok) {
      ids.delete(text)
      if (state.draft.trim() === text) state.draft = ''
      const next = following === undefined ? null : messageOf(following)
      state.pending = next && { ...next, phase: 'sending' }
      state.awaitedSequence = result.data.sequence
      return next
    }
    const isUnknown = result.retryable
    state.trouble = isUnknown && following !== undefined ? EARLIER_UNKNOWN : chineseTextOr(result.message, UNKNOWN)
    state.pending = isUnknown ? { ...message, phase: 'unknown' } : null
    offer(text)
    return null
  }

  /** Whoever has emptied the field still finds there what didn't leave. */
  function offer(text: string): void {
    if (!state.draft.trim()) state.draft = text
  }

  return {
    state: shallowReadonly(state),
    write(draft: string): void {
      state.draft = draft
      // What was refused is being changed.
      if (!state.pending) state.trouble = ''
    },
    /** Puts back what may not have arrived. */
    recall(): void {
      if (state.pending?.phase === 'unknown') offer(state.pending.text)
    },
    /** Somebody has tapped "send". */
    say(text: string): void {
      const { pending } = state
      const isOther = pending?.phase === 'unknown' && pending.text !== text
      nextText = isOther ? text : undefined
      state.trouble = ''
      state.pending = isOther ? { ...pending, phase: 'ready' } : messageOf(text)
    },
    /** Goes on when the page is left, but not in somebody else's name. */
    async deliver(): Promise<void> {
      let message = state.pending
      while (message && isCurrent()) message = await attempt(message)
    },
    /** The thread is on the screen up to there. */
    show(lastSequence: number): void {
      if (state.awaitedSequence !== null && lastSequence >= state.awaitedSequence) state.awaitedSequence = null
    },
  }
}

export const outboxOf = createConversationMemory(openOutbox)
