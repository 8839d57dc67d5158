import { onNetworkChange } from '@/platform/network'
import type { TurnResult } from '../api/chat-records'
import { removePendingTurn, savePendingTurn, type PendingTurn } from '../records/pending-turns'
import type { AutoReadRequest } from './conversation-types'
import type { TurnInHistory } from './pending-rows'
import type { ConversationCore } from './state'

/** A stream that is read, or a pause before the next attempt. */
export interface TurnHandle {
  close(): void
  suspendReconnect?(): void
}

/**
 * A text turn as this page knows it. The journal's record and the end of a turn are changed by the turns only; whoever
 * follows one notes the rest.
 */
export interface TurnEntry {
  readonly owner: string
  /** The journal's record. */
  turn: PendingTurn
  /** The input that sent it; null when it was found in the journal. */
  readonly inputToken: number | null
  /** The input that was the newest when the page began to look at it. */
  observationToken: number
  readonly autoRead: AutoReadRequest
  onSettled?: () => unknown
  postAttempted: boolean
  isSettled: boolean
  /** What the turn has come to. */
  receipt?: TurnResult
  /** The message as the history holds it. */
  userMessageEventId?: string
  messageSeq?: number
  /** The reply is in the rows up to here; the stream tells it once more. */
  replySeq?: number
  /** The server works on it. */
  isAcknowledged: boolean
  /** The server holds a reservation and no message. */
  isOnlyReserved: boolean
  hasFailed: boolean
  isReported: boolean
  /** Until then somebody waits for an answer that he has asked for himself. */
  observationDeadline?: number
  /** Runs while the server is asked what became of it. */
  observation?: Promise<void>
  /** Whoever holds it may change the turn; nobody else is heard. */
  connection?: object
  handle?: TurnHandle
}

export type TurnEntries = ReturnType<typeof createTurnEntries>

/** The turns that the page knows, by their request. */
export function createTurnEntries({ state, chatId }: ConversationCore) {
  const entries = new Map<string, TurnEntry>()

  const isLive = (entry: TurnEntry): boolean =>
    !state.isDisposed && entries.get(entry.turn.clientRequestId) === entry && entry.owner === state.owner

  function detach(entry: TurnEntry): void {
    const { handle } = entry
    entry.connection = undefined
    entry.handle = undefined
    handle?.close()
  }

  function drop(entry: TurnEntry): void {
    detach(entry)
    if (entries.get(entry.turn.clientRequestId) === entry) entries.delete(entry.turn.clientRequestId)
  }

  return {
    all: (): TurnEntry[] => [...entries.values()].filter(({ owner }) => owner === state.owner),
    get: (clientRequestId: string): TurnEntry | undefined => entries.get(clientRequestId),
    add(entry: TurnEntry): TurnEntry {
      entries.set(entry.turn.clientRequestId, entry)
      return entry
    },
    isLive,
    /** A live turn that still waits for something. */
    isOpen: (entry: TurnEntry): boolean => isLive(entry) && !entry.isSettled,
    isInOpenChat: (entry: TurnEntry): boolean => entry.owner === state.owner && entry.turn.chatId === chatId(),
    /** The user looks at it and has begun nothing else since. */
    isForeground: (entry: TurnEntry): boolean =>
      isLive(entry) && entry.inputToken === state.inputToken && entry.turn.chatId === chatId(),
    /** False when the journal refuses the record. A full phone refuses nothing: then the record waits in memory. */
    change(entry: TurnEntry, changes: Partial<PendingTurn>): boolean {
      entry.turn = { ...entry.turn, ...changes }
      return savePendingTurn(entry.owner, entry.turn)
    },
    /** For what must be on the phone before the next step. */
    keep(entry: TurnEntry, changes: Partial<PendingTurn>): void {
      entry.turn = { ...entry.turn, ...changes }
      if (!savePendingTurn(entry.owner, entry.turn)) throw new Error('chat_journal_invalid')
    },
    /** Only now is it known where the message goes. The journal lets nobody move a message, so it is written anew. */
    bind(entry: TurnEntry, chatId: string, afterSeq: number): void {
      if (entry.turn.chatId === chatId && entry.turn.afterSeq === afterSeq) return
      removePendingTurn(entry.owner, entry.turn.clientRequestId)
      entry.turn = { ...entry.turn, chatId, afterSeq }
    },
    /** Takes the turn over from whoever held it. The function tells whether it is still held. */
    connect(entry: TurnEntry): () => boolean {
      detach(entry)
      const connection = {}
      entry.connection = connection
      return () => isLive(entry) && entry.connection === connection
    },
    learn(clientRequestId: string, { userMessageEventId, messageSeq, replySeq }: TurnInHistory): void {
      const entry = entries.get(clientRequestId)
      if (!entry) return
      entry.userMessageEventId = userMessageEventId ?? entry.userMessageEventId
      entry.messageSeq = messageSeq ?? entry.messageSeq
      entry.replySeq = Math.max(entry.replySeq ?? 0, replySeq ?? 0) || undefined
    },
    detach,
    /** What is going on for the turn; it ends when the turn changes hands. */
    hold(entry: TurnEntry, handle: TurnHandle): void {
      entry.handle = handle
    },
    /** Over at once when the turn changes hands, and when the network comes back. */
    wait: (entry: TurnEntry, durationMs: number): Promise<void> =>
      new Promise((resolve) => {
        const close = (): void => {
          clearTimeout(timer)
          stopListening()
          resolve()
        }
        const timer = setTimeout(close, durationMs)
        const stopListening = onNetworkChange(({ isConnected }) => isConnected && close())
        entry.handle = { close }
      }),
    drop,
    dropAll(): void {
      for (const entry of entries.values()) detach(entry)
      entries.clear()
    },
  }
}
