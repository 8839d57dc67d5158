import { encodeUtf8 } from '@/lib/encoding'
import { sha256Hex } from '@/lib/sha256'
import type { CreationDeliveryItem, CreationDeliveryState } from '../creation-delivery-decode'
import type { BoundDelivery, ChatDisplayMessage } from './display-message'

/**
 * Finds the replies that show a delivery: those with its sequence number and exactly its text. Rows that only carry a
 * delivery are folded away. Rows that nothing changes in keep their identity, so that they aren't drawn again.
 */
export function bindCreationDeliveries(
  messages: readonly ChatDisplayMessage[],
  state?: CreationDeliveryState,
): ChatDisplayMessage[] {
  const found = (state ? [state] : messages.map((message) => message.creationDeliveryState)).filter(
    (known) => known?.status === 'found',
  )
  const pool = new Map<string, BoundDelivery>()
  for (const item of found.flatMap(({ items }) => items)) pool.set(item.delivery.deliveryId, bindable(item))
  for (const delivery of messages.flatMap(deliveriesOf)) {
    if (!pool.has(delivery.deliveryId)) pool.set(delivery.deliveryId, delivery)
  }
  const currentId = found.filter(({ currentDeliveryId }) => currentDeliveryId).at(-1)?.currentDeliveryId
  const deliveries = [...pool.values()]

  return messages
    .filter((message) => !message.creationDelivery)
    .map((message) => {
      const bound = deliveries.filter((delivery) => isShownBy(message, delivery))
      return withDeliveries(message, bound, chooseDelivery(bound, currentId), state)
    })
}

function chooseDelivery(bound: BoundDelivery[], currentId?: string | null): BoundDelivery | undefined {
  return (
    bound.find(({ deliveryId }) => deliveryId === currentId) ??
    bound.find(({ sourceStatus, questionActive }) => sourceStatus === 'current' && questionActive) ??
    bound.at(-1)
  )
}

const deliveriesOf = (message: ChatDisplayMessage): readonly BoundDelivery[] =>
  message.creationDelivery ? [message.creationDelivery] : creationReplyDeliveries(message)

/** The deliveries that a reply shows. */
export const creationReplyDeliveries = (message: ChatDisplayMessage): readonly BoundDelivery[] =>
  message.creationReplyDeliveries ?? (message.creationReplyDelivery ? [message.creationReplyDelivery] : [])

export const creationReplyDeliveryOf = (message: ChatDisplayMessage): BoundDelivery | undefined =>
  message.creationReplyDelivery

function isShownBy({ role, content, seq }: ChatDisplayMessage, { replyBinding }: BoundDelivery): boolean {
  if (role !== 'assistant' || !content.trim() || !Number.isSafeInteger(seq)) return false
  return replyBinding !== undefined && replyBinding.seq === seq && replyBinding.textHash === digestOf(content)
}

function withDeliveries(
  message: ChatDisplayMessage,
  bound: BoundDelivery[],
  chosen: BoundDelivery | undefined,
  state: CreationDeliveryState | undefined,
): ChatDisplayMessage {
  const before = creationReplyDeliveries(message)
  const isSameList = before.length === bound.length && before.every((delivery, index) => delivery === bound[index])
  const isSameState = !state || state === message.creationDeliveryState
  if (isSameList && isSameState && message.creationReplyDelivery === chosen) return message

  const { creationReplyDelivery: _chosen, creationReplyDeliveries: _bound, ...row } = message
  return {
    ...row,
    ...(state && { creationDeliveryState: state }),
    ...(chosen && { creationReplyDelivery: chosen, creationReplyDeliveries: bound }),
  }
}

const bindables = new WeakMap<CreationDeliveryItem, BoundDelivery>()

/** One record for each item of a reply, however often the list is bound. */
function bindable(item: CreationDeliveryItem): BoundDelivery {
  const { delivery, sourceStatus, questionActive, replyBinding } = item
  const known = bindables.get(item) ?? { ...delivery, sourceStatus, questionActive, replyBinding }
  bindables.set(item, known)
  return known
}

/** Lists are bound at every change, and a digest costs a phone's time: each text's is computed once. */
const digests = new Map<string, string>()
const MOST_DIGESTS = 200

function digestOf(text: string): string {
  const digest = digests.get(text) ?? sha256Hex(encodeUtf8(text))
  if (digests.size >= MOST_DIGESTS) digests.clear()
  digests.set(text, digest)
  return digest
}
