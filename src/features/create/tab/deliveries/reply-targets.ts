import type { ReplyBinding } from '../../chat/creation-delivery-decode'
import { creationReplyDeliveries, creationReplyDeliveryOf } from '../../chat/messages/delivery-binding'
import type { BoundDelivery } from '../../chat/messages/display-message'
import { deliveriesReadAs } from '../../chat/messages/read-aloud-ref'
import type { ConversationRoom } from '../conversation/conversation-room'
import type { Visit } from '../visit/visit'

/** A question of the server that the chat shows, and that somebody may be answering. */
export interface ReplyTarget {
  readonly deliveryId: string
  readonly chatId: string
  /** The reply that puts the question. */
  readonly reply: ReplyBinding
  /** One for each question and reply of a visit. */
  readonly key: string
  /** The server knows already that it was seen. */
  readonly isKnownSeen: boolean
  /** Its person still has its chat open, also when they look at another page: what they have said goes on its way. */
  isCurrent(): boolean
}

/** An explanation needs no answer, and what was answered before it was seen can still be meant. */
const isOpen = ({ sourceStatus, questionActive, renderedAt, question }: BoundDelivery): boolean =>
  sourceStatus === 'current' && (questionActive !== false || (!renderedAt && question?.kind !== 'explain_only'))

/** Whether the server has been told that a question was shown, and by this very reply. */
export const wasSeenIn = (
  { renderedAt, renderedReply }: Pick<BoundDelivery, 'renderedAt' | 'renderedReply'>,
  { seq, textHash }: ReplyBinding,
): boolean => Boolean(renderedAt) && renderedReply?.seq === seq && renderedReply.textHash === textHash

/** `heardKey` names what is being read aloud. */
export function createReplyTargets(visit: Visit, room: ConversationRoom, heardKey: () => string | null) {
  const { conversation } = room

  function targetOf(delivery: BoundDelivery): ReplyTarget | null {
    const { deliveryId, replyBinding: reply } = delivery
    const ownerId = conversation.principalUserId.value
    const chatId = conversation.currentChatId.value
    if (!reply || !ownerId || !chatId || !visit.activity.active) return null
    const key = JSON.stringify([ownerId, chatId, visit.activity.epoch, deliveryId, reply.seq, reply.textHash])
    return {
      deliveryId,
      chatId,
      reply,
      key,
      isKnownSeen: wasSeenIn(delivery, reply),
      isCurrent: () => conversation.principalUserId.value === ownerId && conversation.currentChatId.value === chatId,
    }
  }

  /** A text that is begun while a question is being read aloud answers that question. */
  function heardDelivery(): BoundDelivery | undefined {
    const heard = deliveriesReadAs(room.rows.value, heardKey() ?? '')
    return (
      heard.find(({ sourceStatus, questionActive }) => sourceStatus === 'current' && questionActive) ?? heard.at(-1)
    )
  }

  return {
    of(deliveryId: string): ReplyTarget | null {
      const delivery = room.rows.value.flatMap(creationReplyDeliveries).find((one) => one.deliveryId === deliveryId)
      return delivery ? targetOf(delivery) : null
    },
    /** The question that somebody answers who begins to write or to speak now, or began when a message was the newest. */
    latest(newestSeq = Infinity): ReplyTarget | null {
      const rows = room.rows.value.filter(({ seq = 0 }) => seq <= newestSeq)
      const open = rows.flatMap((row) => creationReplyDeliveryOf(row) ?? []).filter(isOpen)
      const heardId = heardDelivery()?.deliveryId
      const delivery = open.find(({ deliveryId }) => deliveryId === heardId) ?? open.at(-1)
      return delivery ? targetOf(delivery) : null
    },
  }
}
