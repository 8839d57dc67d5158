import { watch } from 'vue'
import type { SendOptions } from '../../chat/conversation/conversation-types'
import type { ConversationRoom } from '../conversation/conversation-room'
import type { ComposerText } from '../turns/composer-text'
import type { TextTurn } from '../turns/text-turns'
import type { Visit } from '../visit/visit'
import { createDeliveryFacts } from './delivery-facts'
import { createReplyTargets, type ReplyTarget } from './reply-targets'
import { createShownAssets } from './shown-assets'

interface DeliveryParts {
  composer: ComposerText
  /** An interview with rules of its own puts its questions otherwise. */
  isAllowed(): boolean
  /** Names what is being read aloud. */
  heardKey(): string | null
}

export type DeliveryRoom = ReturnType<typeof createDeliveryRoom>

/** The questions that the server puts into the chat, and what somebody says to them. */
export function createDeliveryRoom(visit: Visit, room: ConversationRoom, parts: DeliveryParts) {
  const { composer, isAllowed } = parts
  const { conversation } = room
  const targets = createReplyTargets(visit, room, parts.heardKey)
  const facts = createDeliveryFacts(room)
  /** What was asked when somebody began to write. A question that comes later isn't meant. */
  let meant: ReplyTarget | null = null

  /** The question was answered, and the next one may come with the reply. Words that are gone on with then are about that one. */
  let isBegunEarly = false
  const isAnswering = (): boolean =>
    conversation.isBackendTurnPending.value && conversation.turnRecoveryState.value !== 'failed'

  // Each visit finds it anew, also once the chat has been read: words that were kept would answer a question that is over.
  watch(
    [() => composer.draft.value.trim() !== '', room.isSettled, () => visit.activity.epoch, conversation.restoreState],
    ([hasText, isSettled]) => {
      if (!hasText) meant = null
      else if (isSettled && !isAnswering()) meant = targets.latest()
    },
    { flush: 'sync' },
  )
  watch(
    () => composer.draft.value,
    (draft) => {
      if (isAnswering()) {
        isBegunEarly = true
        meant = null
      } else if (isBegunEarly) {
        isBegunEarly = false
        if (draft.trim()) meant = targets.latest()
      }
    },
    { flush: 'sync' },
  )

  /** The text stands in the chat at once. It leaves when the server knows that its question was seen. */
  async function admit(text: string, target: ReplyTarget): Promise<SendOptions | null> {
    const creationDeliveryRef = { deliveryId: target.deliveryId }
    // What is typed on doesn't answer it once more.
    meant = null
    const admission = await conversation.preparePendingTurn(text, creationDeliveryRef)
    if (!admission) meant = target
    const isHere = admission?.chatId === target.chatId && target.isCurrent()
    return isHere && (await facts.mayAnswer(target)) ? { admission, creationDeliveryRef } : null
  }

  return {
    /** The question that a text answers. */
    questionOf({ added }: TextTurn): ReplyTarget | null {
      return meant?.isCurrent() && isAllowed() && !added?.nativeWritingRetryOf ? meant : null
    },
    admit,
    /** The question that somebody answers who begins to speak now. */
    askedNow: (): { deliveryId: string } | undefined => {
      const target = isAllowed() ? targets.latest() : null
      return target ? { deliveryId: target.deliveryId } : undefined
    },
    confirmRendered(chatId: string, deliveryId: string): Promise<boolean> {
      const target = targets.of(deliveryId)
      return target?.chatId === chatId ? facts.mayAnswer(target) : facts.wasSeen(chatId, deliveryId)
    },
    noteSeen(deliveryId: string): void {
      const target = targets.of(deliveryId)
      if (target) facts.noteSeen(target)
    },
    noteHeard(deliveryId: string): void {
      const target = targets.of(deliveryId)
      if (target) facts.noteHeard(target)
    },
    noteAssetShown: createShownAssets(visit, room),
  }
}
