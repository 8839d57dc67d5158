import type { TurnResult } from '../api/chat-records'
import {
  findPendingDiscussion,
  savePendingDiscussion,
  type MessageIdentity,
  type PendingDiscussion,
} from '../records/pending-discussions'
import { findPendingLoopAnswer, savePendingLoopAnswer, type PendingLoopAnswer } from '../records/pending-loop-answers'
import { runDetached } from '../requests/detached'
import type { ConversationOperations, WriteLease } from './conversation-types'
import type { ConversationInput } from './input'
import { userRowId } from './pending-rows'
import type { ConversationCore } from './state'
import type { TurnEntry } from './turn-entries'

const IDENTITY_TIMEOUT_MS = 20_000

type IdentityListener = (identity: MessageIdentity) => void

export type MessageIdentities = ReturnType<typeof createMessageIdentities>

/** Tells everybody who waits for it what the server calls a message that was just sent. */
export function createMessageIdentities(core: ConversationCore, input: Pick<ConversationInput, 'createWriteLease'>) {
  const { state, options } = core
  const listeners = new Map<string, Set<IdentityListener>>()
  const endings = new Set<() => void>()

  function knownIdentity(messageId: string): MessageIdentity | undefined {
    const { userMessageEventId, seq } = state.messages.find(({ id }) => id === messageId) ?? {}
    return userMessageEventId ? { userMessageEventId, ...(seq !== undefined && { messageSeq: seq }) } : undefined
  }

  function listen(messageId: string, callback: IdentityListener): () => void {
    const known = knownIdentity(messageId)
    if (known) callback(known)
    if (known || state.isDisposed) return () => undefined
    const waiting = listeners.get(messageId) ?? new Set()
    listeners.set(messageId, waiting.add(callback))
    return () => void waiting.delete(callback)
  }

  const awaitIdentity: ConversationOperations['awaitSentMessageIdentity'] = (
    messageId,
    timeoutMs = IDENTITY_TIMEOUT_MS,
  ) =>
    new Promise((resolve) => {
      const finish = (identity: MessageIdentity | null): void => {
        clearTimeout(timer)
        stop()
        endings.delete(end)
        resolve(identity)
      }
      const end = (): void => finish(null)
      let stop = (): void => undefined
      const timer = setTimeout(end, timeoutMs)
      endings.add(end)
      stop = listen(messageId, finish)
      if (state.isDisposed) end()
    })

  /** A turn can answer a question of the creation loop. */
  function bindLoopAnswer({ owner, turn }: TurnEntry, identity: MessageIdentity): PendingLoopAnswer | null {
    const answer = findPendingLoopAnswer(owner, turn.clientRequestId)
    const chatId = turn.chatId ?? undefined
    if (!answer || (answer.sessionId && chatId && answer.sessionId !== chatId)) return null
    if (answer.identity && answer.identity.userMessageEventId !== identity.userMessageEventId) return null
    const bound = { ...answer, identity, sessionId: chatId, inputTicket: turn.inputTicket ?? answer.inputTicket }
    return savePendingLoopAnswer(owner, bound) ? bound : null
  }

  /** A turn can talk about a stage of the story's project. Told once. */
  function bindDiscussion({ owner, turn }: TurnEntry, identity: MessageIdentity): PendingDiscussion | null {
    const discussion = findPendingDiscussion(owner, turn.clientRequestId)
    if (!discussion || discussion.identity?.userMessageEventId === identity.userMessageEventId) return null
    const isOfOther = discussion.sessionId && turn.chatId && discussion.sessionId !== turn.chatId
    if (discussion.identity || isOfOther || (identity.messageSeq ?? 0) < 0) return null
    const sessionId = discussion.sessionId ?? turn.chatId ?? undefined
    const bound = { ...discussion, identity, sessionId, inputTicket: turn.inputTicket ?? discussion.inputTicket }
    return savePendingDiscussion(owner, bound) ? bound : null
  }

  function tellOwners(entry: TurnEntry, identity: MessageIdentity, isTold: boolean, writeLease?: WriteLease): void {
    const answer = bindLoopAnswer(entry, identity)
    const discussion = bindDiscussion(entry, identity)
    if (!isTold) return
    const { inputTicket } = entry.turn
    if (answer) {
      const { loopId, questionId, clientRequestId, answerText, sessionId } = answer
      const intent = { loopId, questionId, clientRequestId, answerText }
      runDetached(() => options.onLoopAnswerIdentity?.({ intent, identity, sessionId, inputTicket, writeLease }))
    }
    if (discussion) {
      const { sessionId, text, stage: creationStage } = discussion
      const told = { intent: discussion, identity, sessionId, text, creationStage, inputTicket, writeLease }
      runDetached(() => options.onCreationMessageIdentity?.(told))
    }
  }

  return {
    listen,
    await: awaitIdentity,
    tell(
      entry: TurnEntry,
      identity: MessageIdentity,
      { result, isForeground, isLive }: { result: TurnResult; isForeground: boolean; isLive: boolean },
    ): void {
      const writeLease =
        isForeground && entry.inputToken !== null ? input.createWriteLease(entry.inputToken) : undefined
      // A message that has been moved to another chat says nothing to those who asked in this one.
      if (!result.publicChatId) tellOwners(entry, identity, isForeground && isLive, writeLease)
      const id = userRowId(entry.turn)
      const waiting = listeners.get(id) ?? []
      listeners.delete(id)
      for (const callback of waiting) runDetached(() => callback(identity))
    },
    dispose(): void {
      listeners.clear()
      for (const end of [...endings]) end()
    },
  }
}
