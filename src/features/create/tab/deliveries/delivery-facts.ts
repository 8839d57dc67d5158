import { settleWithin } from '@/lib/settle-within'
import type { DeliveryFact, DeliveryRead } from '../../chat/api/creation-chat-api'
import type { CreationDeliveryItem } from '../../chat/creation-delivery-decode'
import { pageChatApi } from '../../test-scenarios/test-scenario-state'
import type { ConversationRoom } from '../conversation/conversation-room'
import { wasSeenIn, type ReplyTarget } from './reply-targets'

const PATIENCE_MS = 8000

/** Tells the server which of its questions were seen and heard. Only then does it take an answer to them. */
export function createDeliveryFacts({ conversation }: Pick<ConversationRoom, 'conversation'>) {
  const told = new Map<string, 'sending' | 'accepted'>()
  const waiting = new Map<string, Set<() => void>>()
  const reported = new Set<string>()

  const keyOf = (fact: DeliveryFact, { key }: ReplyTarget): string => `${fact} ${key}`
  const isSeen = (target: ReplyTarget): boolean => told.get(keyOf('rendered', target)) === 'accepted'

  async function read({
    chatId,
    deliveryId,
  }: Pick<ReplyTarget, 'chatId' | 'deliveryId'>): Promise<DeliveryRead | null> {
    const answer = await pageChatApi.fetchCreationDelivery(chatId, deliveryId).catch(() => null)
    return answer?.status === 'found' && answer.delivery.deliveryId !== deliveryId ? null : (answer ?? null)
  }

  function accept(fact: DeliveryFact, target: ReplyTarget): void {
    const key = keyOf(fact, target)
    told.set(key, 'accepted')
    for (const goOn of waiting.get(key) ?? []) goOn()
    waiting.delete(key)
  }

  /** What fails is told again with the next report. */
  async function tell(fact: DeliveryFact, target: ReplyTarget): Promise<void> {
    const key = keyOf(fact, target)
    if (!target.isCurrent() || told.has(key)) return
    told.set(key, 'sending')
    const { chatId, deliveryId, reply: replyRef } = target
    const outcome = await pageChatApi.markCreationDeliveryFact({ chatId, deliveryId, fact, replyRef }).catch(() => null)
    if (outcome?.status !== 'accepted' || !target.isCurrent()) {
      told.delete(key)
      return
    }
    accept(fact, target)
    const news = fact === 'rendered' ? await read(target) : null
    if (news && target.isCurrent()) conversation.applyCreationDeliveryRead(chatId, news)
  }

  async function waitUntilSeen(target: ReplyTarget): Promise<boolean> {
    if (isSeen(target)) return true
    const key = keyOf('rendered', target)
    const own = waiting.get(key) ?? new Set()
    waiting.set(key, own)
    let goOn = (): void => undefined
    const seen = new Promise<void>((resolve) => own.add((goOn = resolve)))
    await settleWithin(seen, PATIENCE_MS, () => new Error('Nobody has seen it')).catch(() => undefined)
    own.delete(goOn)
    return isSeen(target) && target.isCurrent()
  }

  /** The server may have heard of it in an earlier visit. */
  async function askWhetherSeen(target: ReplyTarget): Promise<boolean> {
    const answer = target.isCurrent() ? await read(target) : null
    if (answer?.status !== 'found' || !target.isCurrent()) return false
    if (wasSeenIn(answer.delivery, target.reply)) accept('rendered', target)
    else if (reported.has(target.key)) await tell('rendered', target)
    return isSeen(target)
  }

  return {
    noteSeen(target: ReplyTarget): void {
      reported.add(target.key)
      if (target.isKnownSeen) accept('rendered', target)
      else void tell('rendered', target)
    },
    noteHeard: (target: ReplyTarget): void => void tell('playback_ended', target),
    /** The question as it stands now. Null when the server takes no answer to it yet. */
    async mayAnswer(target: ReplyTarget): Promise<CreationDeliveryItem | null> {
      // The connection may have been lost in the moment in which it was seen.
      if (reported.has(target.key)) void tell('rendered', target)
      const isShown = (await waitUntilSeen(target)) || (await askWhetherSeen(target))
      const question = isShown ? await read(target) : null
      return question?.status === 'found' && target.isCurrent() ? question : null
    },
    /** For a question that the chat doesn't show any more. */
    async wasSeen(chatId: string, deliveryId: string): Promise<boolean> {
      const answer = await read({ chatId, deliveryId })
      return answer?.status === 'found' && Boolean(answer.delivery.renderedAt)
    },
  }
}
