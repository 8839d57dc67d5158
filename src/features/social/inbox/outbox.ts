import { shallowReactive, shallowReadonly } from 'vue'
import { getAccountState } from '@/features/account/account-state'
import { createRememberedWords } from '@/features/account/kept-words'
import { chineseTextOr } from '@/lib/chinese-text'
import { onNetworkChange } from '@/platform/network'
import { createConversationClientMessageId } from './client-message-id'
import { createConversationMemory } from './conversation-memory'
import { sendMessage } from './inbox-api'
import type { ThreadMessage } from './inbox-records'

export interface PendingThreadMessage {
  /** One for each tap on "send". The server keeps one message for each, however often it is sent. */
  clientMessageId: string
  text: string
  /** By the phone's clock, and by the server's once it is "sent". */
  saidAt: string
  /** "unknown": the server may have it. */
  phase: 'ready' | 'sending' | 'unknown' | 'refused' | 'sent'
  /** Why it isn't there yet. */
  trouble: string
  /** Its place in the talk, once it is "sent". One that was refused stands right after this place. */
  sequence: number
}

interface Outgoing extends PendingThreadMessage {
  /** How far the talk was known at the tap. */
  knownSequence: number
  /** Only what has left the phone can have arrived. */
  isPosted: boolean
}

const LONGEST_PAUSE_MS = 15_000
/** So far may the server's clock be behind the phone's. */
const CLOCK_DRIFT_MS = 60_000
const UNKNOWN = '发送结果未知，请回查后重试'

interface OutboxState {
  draft: string
  messages: readonly Outgoing[]
}
/** Of each conversation, as it changes. */
const keptWords = createRememberedWords<OutboxState>()

/** What was under way when the session ended leaves under its old id, once the talk is read and doesn't have it. */
function takeUp(conversationId: string): OutboxState {
  const { draft = '', messages = [] } = keptWords.read(conversationId) ?? {}
  const unsent = messages.filter(({ phase }) => phase !== 'sent')
  return { draft, messages: unsent.map((one) => (one.phase === 'refused' ? one : { ...one, phase: 'ready' })) }
}

export type Outbox = ReturnType<typeof openOutbox>

/**
 * What somebody is saying in one conversation. Words leave the field at the tap, and the phone one after the other: nobody
 * has to wait for them, and no page has to be open.
 */
function openOutbox(conversationId: string, isCurrent: () => boolean) {
  const ownId = getAccountState().getAccountId()
  const state = shallowReactive(takeUp(conversationId))
  keptWords.keep(state, conversationId)
  /** Which message stands at which place of the talk. */
  const places = new Map<number, string>()
  let [shownSequence, listedSequence] = [0, 0]
  let failures = 0
  let timer: ReturnType<typeof setTimeout> | undefined

  function change(clientMessageId: string, next: Partial<Outgoing>): void {
    state.messages = state.messages.map((one) => (one.clientMessageId === clientMessageId ? { ...one, ...next } : one))
  }

  /** The first one that isn't settled yet. Those behind it wait. */
  const findNext = (): Outgoing | undefined =>
    state.messages.find(({ phase }) => phase !== 'sent' && phase !== 'refused')

  function goOn(): void {
    const next = findNext()
    if (next?.phase === 'ready') void post(next)
  }

  async function post({ clientMessageId, text }: Outgoing): Promise<void> {
    clearTimeout(timer)
    // Never in somebody else's name.
    if (!isCurrent()) return
    change(clientMessageId, { phase: 'sending', isPosted: true })
    const result = await sendMessage({ conversationId, clientMessageId, kind: 'text', text })
    if (!result.ok && !isCurrent()) return
    // A page that showed it was faster than this answer.
    if (findNext()?.clientMessageId !== clientMessageId) return
    if (result.ok) settle(clientMessageId, result.data)
    else if (result.retryable) return repeatLater(clientMessageId, result.message)
    else refuse(clientMessageId, result.message)
    goOn()
  }

  function repeatLater(clientMessageId: string, message: string): void {
    failures += 1
    change(clientMessageId, { phase: 'unknown', trouble: failures > 1 ? chineseTextOr(message, UNKNOWN) : '' })
    timer = setTimeout(repeat, Math.min(LONGEST_PAUSE_MS, 1000 * 2 ** (failures - 1)))
  }

  function repeat(): void {
    const next = findNext()
    if (next?.phase === 'unknown') void post(next)
  }

  function refuse(clientMessageId: string, message: string): void {
    failures = 0
    const sequence = Math.max(shownSequence, ...places.keys())
    change(clientMessageId, { phase: 'refused', trouble: chineseTextOr(message, UNKNOWN), sequence })
  }

  function settle(
    clientMessageId: string,
    { sequence, createdAt }: Pick<ThreadMessage, 'sequence' | 'createdAt'>,
  ): void {
    if (findNext()?.clientMessageId === clientMessageId) {
      failures = 0
      clearTimeout(timer)
    }
    places.set(sequence, clientMessageId)
    change(clientMessageId, { phase: 'sent', trouble: '', sequence, saidAt: createdAt })
    dropKnown()
  }

  /** Until thread and list both have a message, one of them would lack it. */
  function dropKnown(): void {
    const known = Math.min(shownSequence, listedSequence)
    const rest = state.messages.filter(({ phase, sequence }) => phase !== 'sent' || sequence > known)
    if (rest.length < state.messages.length) state.messages = rest
  }

  /** The same words as an older message, or as one from another phone, aren't this message. */
  const isThis = (shown: ThreadMessage, one: Outgoing): boolean =>
    one.isPosted &&
    one.phase !== 'sent' &&
    one.text === shown.text &&
    shown.sequence > one.knownSequence &&
    Date.parse(shown.createdAt) >= Date.parse(one.saidAt) - CLOCK_DRIFT_MS

  return {
    state: shallowReadonly(state) as Readonly<{ draft: string; messages: readonly PendingThreadMessage[] }>,
    write: (draft: string): void => void (state.draft = draft),
    /** Somebody has tapped "send". */
    say(text: string): void {
      state.draft = ''
      const message: Outgoing = {
        clientMessageId: createConversationClientMessageId({ conversationId }),
        text,
        saidAt: new Date().toISOString(),
        phase: 'ready',
        trouble: '',
        sequence: 0,
        knownSequence: Math.max(shownSequence, listedSequence),
        isPosted: false,
      }
      state.messages = [...state.messages, message]
      goOn()
    },
    /** At once, not only after the pause. */
    sendAgain(): void {
      const next = findNext()
      if (next?.phase !== 'unknown') return
      change(next.clientMessageId, { trouble: '' })
      void post(next)
    },
    /** Puts refused words back into the field. */
    takeBack(clientMessageId: string): void {
      const refused = state.messages.find((one) => one.clientMessageId === clientMessageId && one.phase === 'refused')
      if (!refused) return
      state.messages = state.messages.filter((one) => one !== refused)
      state.draft = state.draft.trim() ? `${refused.text} ${state.draft}` : refused.text
    },
    /** A page of the talk came. What it shows has arrived, whether the server has answered or not. */
    recognise(page: readonly ThreadMessage[], lastSequence: number): void {
      for (const shown of page) {
        if (shown.senderId !== ownId || places.has(shown.sequence)) continue
        // The one under way rather than one that was refused: it may have come late, but that is rare.
        const own = [findNext(), ...state.messages].find((one) => one && isThis(shown, one))
        if (own) settle(own.clientMessageId, shown)
      }
      shownSequence = Math.max(shownSequence, lastSequence)
      dropKnown()
      goOn()
    },
    /** The list of conversations knows the talk up to there. */
    list(lastSequence: number): void {
      listedSequence = Math.max(listedSequence, lastSequence)
      dropKnown()
    },
    /** The server has listed the conversation before. */
    wasListed: (): boolean => listedSequence > 0,
    /** What was said on this phone at that place of the talk. */
    idAt: (sequence: number): string | undefined => places.get(sequence),
  }
}

export const outboxes = createConversationMemory(openOutbox)

/** Words that were written without a network leave as soon as there is one. */
onNetworkChange(({ isConnected }) => {
  if (isConnected) for (const [, outbox] of outboxes.all()) outbox.sendAgain()
})
