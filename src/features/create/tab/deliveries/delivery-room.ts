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
  /** The newest message that stood there then. Infinity for kept words until their visit has read the chat: they may answer any. */
  let readTo = Infinity
  const newestSeq = (): number => conversation.messages.value.flatMap(({ seq }) => seq ?? []).at(-1) ?? Infinity

  /** The question was answered, and the next one may come with the reply. Words that are gone on with then are about that one. */
  let isBegunEarly = false
  const isAnswering = (): boolean =>
    conversation.isBackendTurnPending.value && conversation.turnRecoveryState.value !== 'failed'
  const hasText = (): boolean => composer.draft.value.trim() !== ''
  /** The call for the questions was lost, so the rows may still show one as open that is over. */
  const isOutdated = (): boolean => conversation.creationDeliveryRestore.value?.status === 'unknown'

  function findMeant(): void {
    const mayLook = room.isSettled.value && !isOutdated() && !isAnswering()
    if (hasText() && mayLook && !meant?.isCurrent()) meant = targets.latest(readTo)
  }

  function findAnew(newest: number): void {
    meant = null
    readTo = newest
    findMeant()
  }

  const atOnce = { flush: 'sync' } as const
  watch(hasText, () => findAnew(newestSeq()), atOnce)
  // Another visit begins, or another chat, whose messages are counted anew.
  watch([() => visit.activity.epoch, () => newestSeq() === Infinity], () => findAnew(Infinity), atOnce)
  // What was found for kept words before the chat was read may be over.
  watch(conversation.restoreState, (state) => state === 'ready' && readTo === Infinity && findAnew(newestSeq()), atOnce)
  // The questions may be known later than the chat.
  watch([room.isSettled, conversation.creationDeliveryRestore], findMeant, atOnce)
  watch(
    composer.draft,
    () => {
      if (isAnswering()) {
        isBegunEarly = true
        meant = null
      } else if (isBegunEarly) {
        isBegunEarly = false
        findAnew(newestSeq())
      }
    },
    atOnce,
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
