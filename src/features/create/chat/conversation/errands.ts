import { computed, shallowRef, type ComputedRef } from 'vue'
import { onNetworkChange } from '@/platform/network'
import type { TurnResult } from '../api/chat-records'
import { messageIdOf } from '../ledger/standing'
import {
  awaitedMessage,
  findStored,
  replyRowId,
  saidAtMs,
  withOpenMessages,
  type MessageStep,
  type OpenMessage,
} from '../ledger/message-rows'
import { isTextShown } from '../ledger/text-place'
import type { ChatDisplayMessage } from '../messages/display-message'
import { keepUnchangedRows, type Rows } from '../messages/row-list'
import type { PendingTurn } from '../records/pending-turns'
import type { ChatTarget } from './chat-target'
import type { AutoReadRequest } from './conversation-types'
import type { ConversationCore } from './state'

/** A stream that is read, or a pause before the next attempt. */
export interface ErrandHandle {
  close(): void
  suspendReconnect?(): void
}

/** What this page does about one message. It ends with the visit; how far the message has come stands in its record. */
export interface Errand {
  readonly owner: string
  /** The record, as it was written last. */
  turn: PendingTurn
  step: MessageStep
  errorCode?: string
  isRepeating: boolean
  /** The server holds a reservation and no message. */
  isAnnounced: boolean
  isAcknowledged: boolean
  /** The reply that is awaited, as far as it has arrived. */
  reply?: ChatDisplayMessage
  /** The input that sent it; null when the message was found in its record. */
  readonly inputToken: number | null
  /** The input that was the newest when the page began to look at it. */
  observationToken: number
  readonly autoRead: AutoReadRequest
  onSettled?: () => unknown
  /** What the turn has come to. */
  receipt?: TurnResult
  /** An earlier chat of the talk has answered it, which only the history above will tell. */
  isAnsweredAbove?: boolean
  isReported?: boolean
  /** Until then somebody waits for an answer that he has asked for himself. */
  observationDeadline?: number
  /** Runs while the server is asked what became of it. */
  observation?: Promise<void>
  /** Names the latest caller of `connect`. Only that one may speak for the message. */
  connection?: object
  handle?: ErrandHandle
}

export type Errands = ReturnType<typeof createErrands>

const AWAITED: readonly MessageStep[] = ['sending', 'answering', 'gathering', 'checking']

const SILENT: AutoReadRequest = { autoRead: false, generation: 0 }

/** What is under way for typed messages, and who may still speak for it. */
export function createErrands({ state, chatId }: ConversationCore, target: ChatTarget) {
  const errands = new Map<string, Errand>()
  const revision = shallowRef(0)

  const isLive = (errand: Errand): boolean =>
    !state.isDisposed && errands.get(messageIdOf(errand.turn)) === errand && errand.owner === state.owner
  const isInOpenChat = ({ owner, turn }: Errand): boolean => owner === state.owner && turn.chatId === chatId()
  /** The user looks at it and has begun nothing else since. */
  const isForeground = (errand: Errand): boolean =>
    isLive(errand) && errand.inputToken === state.inputToken && errand.turn.chatId === chatId()
  const all = (): Errand[] => [...errands.values()].filter(({ owner }) => owner === state.owner)

  function touch(): void {
    revision.value += 1
  }

  /** What an earlier chat has taken stays on the screen until the history above tells it. */
  function isTold({ turn, receipt, isAnsweredAbove }: Errand): boolean {
    if (receipt && !isAnsweredAbove) return true
    return turn.chatId !== chatId() && findStored(state.prefixMessages, turn) !== undefined
  }
  function listShown(): Errand[] {
    const place = target.place()
    return all().filter((errand) => !isTold(errand) && isTextShown(errand.turn, place))
  }
  const describe = (errand: Errand): OpenMessage => ({
    ...errand,
    isEarlier: errand.turn.chatId !== null && errand.turn.chatId !== chatId(),
    isForeground: isForeground(errand),
  })
  const openMessages = computed(() => (revision.value >= 0 ? listShown().map(describe) : []))
  const awaitedMessages = computed(() => {
    const knownIds = new Set(openMessages.value.map(({ turn }) => messageIdOf(turn)))
    const { chatId: openId, turns } = state.awaited ?? { chatId: '', turns: [] }
    return turns.filter((turn) => !knownIds.has(messageIdOf(turn))).map((turn) => awaitedMessage(turn, openId))
  })
  let shown: Rows = []
  const rows: ComputedRef<Rows> = computed(() => {
    const messages = [...awaitedMessages.value, ...openMessages.value]
    return (shown = keepUnchangedRows(withOpenMessages(state.history, messages), shown))
  })

  function detach(errand: Errand): void {
    const { handle } = errand
    errand.connection = undefined
    errand.handle = undefined
    handle?.close()
  }

  return {
    /** The rows of the open chat: its history, and the messages that aren't in it yet. */
    rows,
    all,
    /** Any attempt names its message. */
    find: (clientRequestId: string): Errand | undefined =>
      all().find(({ turn }) => turn.clientRequestId === clientRequestId),
    of: (turn: PendingTurn): Errand | undefined => {
      const errand = errands.get(messageIdOf(turn))
      return errand?.owner === state.owner ? errand : undefined
    },
    /** Takes the place of an earlier errand for the same message. */
    begin(turn: PendingTurn, given: Partial<Errand> = {}): Errand {
      const before = errands.get(messageIdOf(turn))
      if (before) detach(before)
      const errand: Errand = {
        owner: state.owner,
        turn,
        step: 'resting',
        isRepeating: false,
        isAnnounced: false,
        isAcknowledged: false,
        inputToken: null,
        observationToken: state.inputToken,
        autoRead: SILENT,
        ...given,
      }
      errands.set(messageIdOf(turn), errand)
      touch()
      return errand
    },
    isLive,
    /** Something is still to come of it. */
    isOpen: (errand: Errand): boolean => isLive(errand) && errand.step !== 'over' && errand.step !== 'resting',
    isInOpenChat,
    isForeground,
    /** Somebody waits until it has left, and for its reply. */
    isAwaited: (errand: Errand): boolean => isForeground(errand) && AWAITED.includes(errand.step),
    /** Notes what is being done, and shows it. */
    take(errand: Errand, step: MessageStep, errorCode?: string): void {
      if (errand.step === step && errand.errorCode === errorCode) return
      errand.step = step
      errand.errorCode = errorCode
      touch()
    },
    touch,
    /** Shows that a reply is coming, or as much of it as there is. */
    showReply(errand: Errand, changes: Partial<ChatDisplayMessage> | undefined): void {
      const { turn, reply } = errand
      const empty = {
        id: replyRowId(turn),
        role: 'assistant',
        content: '',
        timestamp: saidAtMs(turn),
        showThinking: true,
      } as const
      errand.reply = changes && { ...(reply ?? empty), ...changes }
      touch()
    },
    /** Takes the message over from its earlier holder. The function tells whether it is still held. */
    connect(errand: Errand): () => boolean {
      detach(errand)
      const connection = {}
      errand.connection = connection
      return () => isLive(errand) && errand.connection === connection
    },
    detach,
    /** Another chat is shown. What the ones above it have answered is told by the history that is read with it. */
    leaveAnswers: (): void => all().forEach((errand) => void (errand.isAnsweredAbove = false)),
    /** What is going on for the message; it ends when somebody else takes over. */
    hold(errand: Errand, handle: ErrandHandle): void {
      errand.handle = handle
    },
    /** Over at once when somebody else takes over, and when the network comes back. */
    wait: (errand: Errand, durationMs: number): Promise<void> =>
      new Promise((resolve) => {
        const close = (): void => {
          clearTimeout(timer)
          stopListening()
          resolve()
        }
        const timer = setTimeout(close, durationMs)
        const stopListening = onNetworkChange(({ isConnected }) => isConnected && close())
        errand.handle = { close }
      }),
    drop(errand: Errand): void {
      detach(errand)
      if (errands.get(messageIdOf(errand.turn)) === errand) errands.delete(messageIdOf(errand.turn))
      touch()
    },
    dropAll(): void {
      for (const errand of errands.values()) detach(errand)
      errands.clear()
      touch()
    },
  }
}
