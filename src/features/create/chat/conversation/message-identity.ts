/*
 * Hands out the event id and sequence number that the server gives a sent message, to whoever
 * asked for them by message id. Waiters join through a listener or a promise and share one map,
 * while open promises also sit in a set so that disposal can end them with null. When a turn's
 * result arrives, the identity is first bound to the loop answer or discussion that the turn
 * carried, and then the waiters are called.
 */
import type { TurnResult } from '../api/chat-records'
import { bindDiscussion, bindLoopAnswer } from '../ledger/message-purposes'
import { userRowId } from '../ledger/message-rows'
import type { MessageIdentity } from '../records/pending-discussions'
import { runDetached } from '../requests/detached'
import type { ConversationOperations, WriteLease } from './conversation-types'
import type { ConversationInput } from './input'
import type { ConversationCore } from './state'
import type { Errand } from './errands'

const IDENTITY_TIMEOUT_MS = 20_000

type IdentityListener = (identity: MessageIdentity) => void

export type MessageIdentities = ReturnType<typeof createMessageIdentities>

/** Tells everybody who waits for it what the server calls a message that was just sent. */
export function createMessageIdentities(core: ConversationCore, input: Pick<ConversationInput, 'createWriteLease'>) {
  const { state, options } = core
  const listeners = new Map<string, Set<IdentityListener>>()
  const endings = new Set<() => void>()

  // A row without an event id counts as unknown. A sequence number of 0 is kept, since only
  // undefined is left out.
  function knownIdentity(messageId: string): MessageIdentity | undefined {
    const { userMessageEventId, seq } = state.history.find(({ id }) => id === messageId) ?? {}
    return userMessageEventId ? { userMessageEventId, ...(seq !== undefined && { messageSeq: seq }) } : undefined
  }

  // A known identity is passed on before this returns, so the callback must be ready to run at
  // once. After disposal nothing is registered, and an unknown identity is never reported.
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
      // Whichever comes first, identity, timeout or disposal, clears up the other two. A later
      // call changes nothing, because a promise settles once.
      const finish = (identity: MessageIdentity | null): void => {
        clearTimeout(timer)
        stop()
        endings.delete(end)
        resolve(identity)
      }
      const end = (): void => finish(null)
      // This has to exist before listening starts, since a known identity calls finish while
      // listen is still running. For the same reason the timer and the ending are set up first.
      let stop = (): void => undefined
      const timer = setTimeout(end, timeoutMs)
      endings.add(end)
      stop = listen(messageId, finish)
      // Disposal has already gone through the endings, so a promise made afterwards would
      // otherwise hang until its timeout.
      if (state.isDisposed) end()
    })

  function tellOwners(
    { owner, turn }: Errand,
    identity: MessageIdentity,
    isTold: boolean,
    writeLease?: WriteLease,
  ): void {
    // Both bindings are made even when nobody is told, as for a message that ended in the
    // background.
    const answer = bindLoopAnswer(owner, turn, identity)
    const discussion = bindDiscussion(owner, turn, identity)
    if (!isTold) return
    const { inputTicket } = turn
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
      errand: Errand,
      identity: MessageIdentity,
      { result, isForeground, isLive }: { result: TurnResult; isForeground: boolean; isLive: boolean },
    ): void {
      const writeLease =
        isForeground && errand.inputToken !== null ? input.createWriteLease(errand.inputToken) : undefined
      // A message that has been moved to another chat says nothing to those who asked in this one.
      if (!result.publicChatId) tellOwners(errand, identity, isForeground && isLive, writeLease)
      const id = userRowId(errand.turn)
      const waiting = listeners.get(id) ?? []
      // The entry goes before the callbacks run, so a second result for the same message finds no
      // one to tell again.
      listeners.delete(id)
      for (const callback of waiting) runDetached(() => callback(identity))
    },
    dispose(): void {
      listeners.clear()
      // Each ending removes itself from the set, so the loop goes over a copy.
      for (const end of Array.from(endings)) end()
    },
  }
}
