import { watch } from 'vue'
import type { SendOptions } from '../../chat/conversation/conversation-types'
import type { ConversationRoom } from '../conversation/conversation-room'
import type { ComposerText } from '../turns/composer-text'
import type { TextTurn } from '../turns/text-turns'
import type { Visit } from '../visit/visit'
import { createDeliveryFacts } from './delivery-facts'
import { hasSaidBelow, openQuestions, questionAt, type Reading } from './readings'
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
  const targets = createReplyTargets(visit, room)
  const facts = createDeliveryFacts(room)
  /** What could be read when somebody began to write, and when they last wrote. */
  let begun: Reading | undefined
  let last: Reading | undefined

  const readNow = (): Reading => ({
    rows: room.rows.value,
    heardKey: parts.heardKey(),
    hasQuestions: conversation.creationDeliveryRestore.value?.status !== 'unknown',
    isCurrent: visit.captureVisit(),
  })

  const isChatRead = (): boolean => conversation.restoreState.value === 'ready'
  const atOnce = { flush: 'sync' } as const
  watch(
    composer.draft,
    (_text, before) => {
      last = readNow()
      // Words that were kept aren't typed. Until their visit has read the chat, they may answer all that stands there.
      if (composer.isKept() && !isChatRead()) begun = undefined
      else if (before.trim() === '') begun = last
    },
    atOnce,
  )
  watch(
    conversation.restoreState,
    () => {
      const hasRead = begun?.isCurrent() && begun.rows.some(({ seq }) => seq !== undefined)
      if (isChatRead() && !hasRead) begun = last = readNow()
    },
    atOnce,
  )

  /** The text stands in the chat at once. It leaves when the server knows that its question was seen. */
  async function admit(text: string, target: ReplyTarget): Promise<SendOptions | null> {
    const hasGoneOn = hasSaidBelow(room.rows.value, target.reply)
    const creationDeliveryRef = { deliveryId: target.deliveryId }
    const admission = await conversation.preparePendingTurn(text, creationDeliveryRef)
    const isHere = admission?.chatId === target.chatId && target.isCurrent()
    const question = isHere ? await facts.mayAnswer(target) : null
    if (!admission || !question) return null
    // Its writer has answered it before, and only the server's answer got lost. Otherwise another phone has: then the text is
    // refused, as it could pass for a yes to the next question.
    const isAnswered = !question.questionActive && hasGoneOn
    return isAnswered ? { admission } : { admission, creationDeliveryRef }
  }

  return {
    /**
     * The question that a text answers. It is "over" when the text was written for one that can't be answered any more: then it
     * leaves as an ordinary text, and says yes to nothing else.
     */
    questionOf({ text, added }: TextTurn): ReplyTarget | 'over' | null {
      // The words of buttons were never in the field.
      const isWritten = composer.draft.value.trim() === text
      if (!isWritten || !isAllowed() || added?.nativeWritingRetryOf) return null
      const now = readNow()
      const readings = begun?.isCurrent() && last ? [begun, last] : [now]
      const [question] = readings.flatMap((reading) => questionAt(reading, now) ?? [])
      const wasAsked = [now, ...readings].some((reading) => openQuestions(reading).length > 0)
      return targets.of(question) ?? (wasAsked ? 'over' : null)
    },
    admit,
    /** The question that somebody answers who begins to speak now. */
    askedNow: (): { deliveryId: string } | undefined => {
      const now = { ...readNow(), hasQuestions: true }
      const target = isAllowed() ? targets.of(questionAt(now, now)) : null
      return target ? { deliveryId: target.deliveryId } : undefined
    },
    async confirmRendered(chatId: string, deliveryId: string): Promise<boolean> {
      const target = targets.find(deliveryId)
      if (target?.chatId !== chatId) return facts.wasSeen(chatId, deliveryId)
      return (await facts.mayAnswer(target)) !== null
    },
    noteSeen(deliveryId: string): void {
      const target = targets.find(deliveryId)
      if (target) facts.noteSeen(target)
    },
    noteHeard(deliveryId: string): void {
      const target = targets.find(deliveryId)
      if (target) facts.noteHeard(target)
    },
    noteAssetShown: createShownAssets(visit, room),
  }
}
