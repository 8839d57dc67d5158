import * as v from 'valibot'
import { shallowReactive, shallowReadonly } from 'vue'
import { getAccountState } from '@/features/account/account-state'
import { createKeptWords } from '@/features/account/kept-words'
import { chineseTextOr } from '@/lib/chinese-text'
import { filled, instant, nonEmpty, wholeNumber } from '@/lib/decode'
import { ageMs, monotonicNowMs } from '@/platform/clock'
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
  /** "unknown": the server may have it. "paused": it is so old that its writer decides whether it still leaves. */
  phase: 'ready' | 'sending' | 'unknown' | 'paused' | 'refused' | 'sent'
  /** Why it isn't there yet. */
  trouble: string
  /** Its place in the talk, once it is "sent". One that was refused stands right after this place. */
  sequence: number
}

interface Outgoing extends PendingThreadMessage {
  /** Only what has left the phone can have arrived. */
  isPosted: boolean
  /** It stands after this place of the talk, if it has arrived. Null: of the talk nothing was known when it left. */
  knownSequence: number | null
  /** Where the same words stand that were said at another time. */
  othersAt: readonly number[]
  /** Its place among the messages that wait. */
  order: number
}

const LONGEST_PAUSE_MS = 15_000
const LEAVES_BY_ITSELF_MS = 86_400_000
/** So far may the server's clock be behind the phone's. */
const CLOCK_DRIFT_MS = 60_000
const UNKNOWN = '发送结果未知，请回查后重试'
export const NOT_SENT = '这条消息还没有发出'

/** Each message has a note of its own, so that two windows never overwrite what the other one is sending. */
const keptMessages = createKeptWords(
  'message',
  v.object({
    conversationId: nonEmpty,
    text: filled,
    saidAt: instant,
    isRefused: v.boolean(),
    trouble: v.string(),
    sequence: wholeNumber,
    isPosted: v.boolean(),
    knownSequence: v.nullable(wholeNumber),
    othersAt: v.pipe(v.array(wholeNumber), v.readonly()),
    order: wholeNumber,
  }),
)
/**
 * How far each talk was known. Without it, words that are said just after a start would be taken for the same words from before.
 */
const keptSequences = createKeptWords('message-sequence', wholeNumber)

const readKeptMessages = () =>
  keptMessages.places().flatMap((clientMessageId) => {
    const note = keptMessages.read(clientMessageId)
    return note ? [{ ...note, clientMessageId }] : []
  })

/** What hadn't arrived when the app was closed or the session ended leaves under its old id. */
const takeUp = (conversationId: string): readonly Outgoing[] =>
  readKeptMessages()
    .filter((note) => note.conversationId === conversationId)
    .sort((one, other) => one.order - other.order)
    .map(({ conversationId: _own, isRefused, trouble, ...rest }): Outgoing => ({
      ...rest,
      phase: isRefused ? 'refused' : 'ready',
      trouble: isRefused ? trouble : '',
    }))

export type Outbox = ReturnType<typeof openOutbox>

/**
 * What somebody is saying in one conversation. Words leave the field at the tap, and the phone one after the other: nobody
 * has to wait for them, and no page has to be open.
 */
function openOutbox(conversationId: string, isCurrent: () => boolean) {
  const ownId = getAccountState().getAccountId()
  const state = shallowReactive({ messages: takeUp(conversationId) })
  /** Which message stands at which place of the talk. */
  const places = new Map<number, string>()
  let [shownSequence, listedSequence] = [0, 0]
  /** When the last words from here had arrived, by the clock that only grows. */
  let arrivedAtMs = Infinity
  let knownSequence = keptSequences.read(conversationId) ?? null
  let failures = 0
  let timer: ReturnType<typeof setTimeout> | undefined

  /** Also on the phone, which may close the app at any moment. */
  function change(clientMessageId: string, next: Partial<Outgoing>): void {
    state.messages = state.messages.map((one) => (one.clientMessageId === clientMessageId ? { ...one, ...next } : one))
    const changed = state.messages.find((one) => one.clientMessageId === clientMessageId)
    if (changed) keep(changed)
  }

  function keep({ clientMessageId, phase, ...message }: Outgoing): void {
    if (!isCurrent()) return
    if (phase === 'sent') keptMessages.forget(clientMessageId)
    else keptMessages.keep({ ...message, conversationId, isRefused: phase === 'refused' }, clientMessageId)
  }

  function know(sequence: number): void {
    if (knownSequence !== null && sequence <= knownSequence) return
    knownSequence = sequence
    if (isCurrent()) keptSequences.keep(sequence, conversationId)
  }

  const isWaiting = ({ phase }: Outgoing): boolean => phase === 'ready' || phase === 'sending' || phase === 'unknown'

  /** The first one that isn't settled yet. Those behind it wait. */
  const findNext = (): Outgoing | undefined => state.messages.find(isWaiting)

  function goOn(): void {
    const next = findNext()
    if (next?.phase !== 'ready') return
    if (ageMs(Date.parse(next.saidAt)) < LEAVES_BY_ITSELF_MS) return void post(next)
    change(next.clientMessageId, { phase: 'paused', trouble: NOT_SENT })
    goOn()
  }

  async function post({ clientMessageId, text, isPosted }: Outgoing): Promise<void> {
    clearTimeout(timer)
    // Never in somebody else's name.
    if (!isCurrent()) return
    change(clientMessageId, { phase: 'sending', isPosted: true, ...(!isPosted && { knownSequence }) })
    const result = await sendMessage({ conversationId, clientMessageId, kind: 'text', text })
    if (!result.ok && !isCurrent()) return
    // A page that showed it was faster than this answer.
    if (findNext()?.clientMessageId !== clientMessageId) return
    if (result.ok) settle(clientMessageId, result.data)
    else if (result.retryable) return repeatLater(clientMessageId, result.message)
    else refuse(clientMessageId, result.message)
    goOn()
  }

  function sayNow(said: Omit<Outgoing, 'saidAt' | 'order'>): void {
    const others = state.messages.filter(({ clientMessageId }) => clientMessageId !== said.clientMessageId)
    const message = { ...said, saidAt: new Date().toISOString(), order: (others.at(-1)?.order ?? 0) + 1 }
    state.messages = [...others, message]
    keep(message)
    goOn()
  }

  function repeatLater(clientMessageId: string, message: string): void {
    failures += 1
    change(clientMessageId, { phase: 'unknown', trouble: failures > 1 ? chineseTextOr(message, UNKNOWN) : '' })
    timer = setTimeout(repeat, Math.min(LONGEST_PAUSE_MS, 1000 * 2 ** (failures - 1)))
  }

  function repeat(): void {
    const next = findNext()
    if (next?.phase !== 'unknown') return
    change(next.clientMessageId, { phase: 'ready' })
    goOn()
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
    arrivedAtMs = monotonicNowMs()
    know(sequence)
    change(clientMessageId, { phase: 'sent', trouble: '', sequence, saidAt: createdAt })
    const text = state.messages.find((one) => one.clientMessageId === clientMessageId)?.text
    for (const one of state.messages) {
      if (one.text === text && one.isPosted && one.phase !== 'sent') {
        change(one.clientMessageId, { othersAt: [...one.othersAt, sequence] })
      }
    }
    dropKnown()
  }

  /** Until thread and list both have a message, one of them would lack it. */
  function dropKnown(): void {
    const known = Math.min(shownSequence, listedSequence)
    const rest = state.messages.filter(({ phase, sequence }) => phase !== 'sent' || sequence > known)
    if (rest.length < state.messages.length) state.messages = rest
  }

  /**
   * The same words as an older message, or as one from another phone, aren't this message. Clocks differ, so the time decides only
   * where nothing of the talk was known.
   */
  const isThis = (shown: ThreadMessage, one: Outgoing): boolean =>
    one.isPosted &&
    one.phase !== 'sent' &&
    one.text === shown.text &&
    !one.othersAt.includes(shown.sequence) &&
    (one.knownSequence === null
      ? Date.parse(shown.createdAt) >= Date.parse(one.saidAt) - CLOCK_DRIFT_MS
      : shown.sequence > one.knownSequence)

  goOn()

  return {
    state: shallowReadonly(state) as Readonly<{ messages: readonly PendingThreadMessage[] }>,
    /** Somebody has tapped "send". */
    say(text: string): void {
      sayNow({
        clientMessageId: createConversationClientMessageId({ conversationId }),
        text,
        phase: 'ready',
        trouble: '',
        sequence: 0,
        isPosted: false,
        knownSequence: null,
        othersAt: [],
      })
    },
    /** At once, not only after the pause. Paused words leave only when they are named, as if they were said now. */
    sendAgain(clientMessageId?: string): void {
      const paused = state.messages.find((one) => one.clientMessageId === clientMessageId && one.phase === 'paused')
      if (paused) return sayNow({ ...paused, phase: 'ready', trouble: '' })
      const next = findNext()
      if (next?.phase !== 'unknown') return
      change(next.clientMessageId, { trouble: '' })
      repeat()
    },
    /** Gives refused words back to their writer. */
    takeBack(clientMessageId: string): string {
      const refused = state.messages.find((one) => one.clientMessageId === clientMessageId && one.phase === 'refused')
      if (!refused) return ''
      state.messages = state.messages.filter((one) => one !== refused)
      if (isCurrent()) keptMessages.forget(clientMessageId)
      return refused.text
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
      know(lastSequence)
      dropKnown()
      goOn()
    },
    /** The list of conversations knows the talk up to there. */
    list(lastSequence: number): void {
      listedSequence = Math.max(listedSequence, lastSequence)
      if (lastSequence > 0) know(lastSequence)
      dropKnown()
    },
    /** A list that was asked for then lacks the talk, though it has been listed before, or all words had arrived. */
    isHidden: (askedAtMs: number): boolean => listedSequence > 0 || (!findNext() && askedAtMs > arrivedAtMs),
    /** What was said on this phone at that place of the talk. */
    idAt: (sequence: number): string | undefined => places.get(sequence),
  }
}

export const outboxes = createConversationMemory(openOutbox)

/** Words that were written before the app was closed leave by themselves, also when nobody opens their talk. */
export function resumeOutboxes(): void {
  for (const { conversationId } of readKeptMessages()) outboxes.of(conversationId)
}

/** Words that were written without a network leave as soon as there is one. */
onNetworkChange(({ isConnected }) => {
  if (isConnected) for (const [, outbox] of outboxes.all()) outbox.sendAgain()
})
