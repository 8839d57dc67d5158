import { shallowReactive } from 'vue'
import { isAccessRefused } from '@/api/api-client-error'
import { getConsumerSession } from '@/api/consumer-auth'
import { consumerServiceContext } from '@/api/service-runtime'
import { createLiveCommandClientId } from './live-command-values'
import { mayHaveArrived, sendPremiereLiveCommand, type LiveCommand, type LiveCommandResult } from './live-commands'

export interface DominateScope {
  account: string
  premiereId: string
}

/** A full-screen message that is on its way, or whose outcome nobody knows. */
export interface PendingDominateMessage {
  readonly content: string
  readonly clientEventId: string
  readonly sending: boolean
  /** An earlier attempt may have reached the server. */
  readonly awaitingConfirmation: boolean
  isSessionCurrent(): boolean
}

export type DominateSendOutcome = 'ignored' | 'sent' | 'rejected' | 'unconfirmed'

interface DominateSend {
  scope: DominateScope
  content: string
  isSessionCurrent(): boolean
  /** Whether the page still waits for the outcome. */
  isStillWanted(): boolean
}

export const dominateScopeKey = ({ account, premiereId }: DominateScope): string =>
  JSON.stringify([account, premiereId])

/** What is refused because of who sends it now may have arrived at an earlier try. */
const isOver = (result: LiveCommandResult | null, isRepeated: boolean): boolean =>
  result?.ok === false && !mayHaveArrived(result) && !(isRepeated && isAccessRefused(result))

/** Outlives its pages, so that a message whose answer was lost is repeated instead of written anew. */
export function createDominateMessageSender(submit: (command: LiveCommand) => Promise<LiveCommandResult>) {
  const pending = shallowReactive(new Map<string, PendingDominateMessage>())

  function pruneInvalidSessions(): void {
    for (const [key, message] of pending) if (!message.isSessionCurrent()) pending.delete(key)
  }

  async function send({ scope, content, isSessionCurrent, isStillWanted }: DominateSend): Promise<DominateSendOutcome> {
    if (!isSessionCurrent()) return 'ignored'
    pruneInvalidSessions()
    const key = dominateScopeKey(scope)
    const { premiereId } = scope
    const earlier = pending.get(key)
    if (earlier?.sending) return 'ignored'
    const message: PendingDominateMessage = {
      content: earlier?.content ?? content,
      clientEventId: earlier?.clientEventId ?? createLiveCommandClientId(premiereId, 'dominate'),
      sending: true,
      awaitingConfirmation: earlier?.awaitingConfirmation ?? false,
      isSessionCurrent,
    }
    pending.set(key, message)
    const { clientEventId } = message
    const payload = { content: message.content }
    const result = await submit({ premiereId, clientEventId, kind: 'dominate', payload }).catch(() => null)

    if (pending.get(key) !== message) return 'ignored'
    const settle = (outcome: DominateSendOutcome): DominateSendOutcome => {
      pending.delete(key)
      return outcome
    }
    if (!isSessionCurrent()) return settle('ignored')
    if (result?.ok && isStillWanted()) return settle('sent')
    if (isOver(result, message.awaitingConfirmation)) return settle('rejected')
    pending.set(key, { ...message, sending: false, awaitingConfirmation: true })
    return 'unconfirmed'
  }

  return {
    /** Reactive: a component that reads it follows every change. */
    read(scope: DominateScope): PendingDominateMessage | undefined {
      const message = pending.get(dominateScopeKey(scope))
      return message?.isSessionCurrent() ? message : undefined
    },
    send,
    pruneInvalidSessions,
    forget: (scope: DominateScope) => void pending.delete(dominateScopeKey(scope)),
    clear: () => pending.clear(),
  }
}

export const dominateMessageSender = createDominateMessageSender(sendPremiereLiveCommand)
getConsumerSession().subscribe(dominateMessageSender.pruneInvalidSessions)
consumerServiceContext?.subscribe(dominateMessageSender.clear)
