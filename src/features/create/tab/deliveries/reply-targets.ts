import type { ReplyBinding } from '../../chat/creation-delivery-decode'
import { creationReplyDeliveries } from '../../chat/messages/delivery-binding'
import type { BoundDelivery } from '../../chat/messages/display-message'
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

/** Whether the server has been told that a question was shown, and by this very reply. */
export const wasSeenIn = (
  { renderedAt, renderedReply }: Pick<BoundDelivery, 'renderedAt' | 'renderedReply'>,
  { seq, textHash }: ReplyBinding,
): boolean => Boolean(renderedAt) && renderedReply?.seq === seq && renderedReply.textHash === textHash

export function createReplyTargets(visit: Visit, room: ConversationRoom) {
  const { conversation } = room

  function targetOf(question: BoundDelivery | undefined): ReplyTarget | null {
    const { deliveryId, replyBinding: reply } = question ?? {}
    const ownerId = conversation.principalUserId.value
    const chatId = conversation.currentChatId.value
    if (!question || !deliveryId || !reply || !ownerId || !chatId || !visit.activity.active) return null
    const key = JSON.stringify([ownerId, chatId, visit.activity.epoch, deliveryId, reply.seq, reply.textHash])
    return {
      deliveryId,
      chatId,
      reply,
      key,
      isKnownSeen: wasSeenIn(question, reply),
      isCurrent: () => conversation.principalUserId.value === ownerId && conversation.currentChatId.value === chatId,
    }
  }

  return {
    of: targetOf,
    find: (deliveryId: string): ReplyTarget | null =>
      targetOf(room.rows.value.flatMap(creationReplyDeliveries).find((one) => one.deliveryId === deliveryId)),
  }
}
