import { onScopeDispose, shallowRef, watch } from 'vue'
import { subscribePointsArrived } from '@/features/wallet/points-arrived'
import { fetchPointsBalance } from '@/features/wallet/points-balance'
import { withQuery } from '@/lib/query'
import { whileSame } from '@/lib/while-same'
import { showToast } from '@/platform/messages'
import { openPage } from '@/platform/page-host'
import { steadyStorage } from '@/platform/steady-storage'
import {
  listPointsContinuations,
  savePointsContinuation,
  setContinuationReturn,
  type PointsContinuationRecord,
} from '../../../billing/points-continuation'
import type { PointsShortfall } from '../../../billing/points-shortfall'
import type { PointsRequirement } from '../../../chat/conversation/conversation-types'
import { messageIdOf } from '../../../chat/ledger/standing'
import { findPendingTurn } from '../../../chat/records/pending-turns'
import type { ConversationRoom } from '../../conversation/conversation-room'
import type { WritingScope } from '../writing-scope'

export type ShownShortfall = Partial<Pick<PointsShortfall, 'requiredPoints' | 'availablePoints' | 'comparison'>>

/** A spoken message that was refused for lack of points. */
export interface RefusedVoice {
  requestId: string
  voiceMessageId: string
  /** Tells one refusal from the next. */
  updatedAt: number
}

export type PointsShortage = ReturnType<typeof createPointsShortage>

export const NOT_BEGUN = '故事未能开始，可在聊天中重新发起'
const NOT_SENT = '积分不足，内容已保留'
const VOICE_SHORTFALL: ShownShortfall = { requiredPoints: 0, comparison: 'gt' }

/**
 * Says how many points are missing, and notes what goes on once they are there. Somebody who doesn't want to buy any is left
 * alone until the next visit, or until points have arrived; only what they try once more themselves is answered.
 */
export function createPointsShortage(
  scope: WritingScope,
  { conversation }: Pick<ConversationRoom, 'conversation'>,
  /** The spoken messages of the open talk that wait for points. */
  refusedVoices: () => readonly RefusedVoice[] = () => [],
) {
  const shortfall = shallowRef<ShownShortfall | null>(null)
  /** What a purchase would go on with. */
  let refused: PointsContinuationRecord | null = null
  const seenVoices = new Set<string>()
  /** Earlier refusals aren't told again: there may be points by now. */
  const openedAt = Date.now()
  let arrivals = 0
  /** The visit in which somebody has decided against buying. */
  let declinedAt = ''

  /** Names the visit, and begins anew when points have arrived. */
  const occasion = (): string => JSON.stringify([scope.context().pageEpoch, arrivals])

  function show(next: ShownShortfall, record: PointsContinuationRecord | null = null): void {
    shortfall.value = next
    refused = record
  }
  function close(): void {
    shortfall.value = null
    refused = null
  }
  /** Offers points, but once declined, only a second try does so again in this visit. True when they were offered. */
  function tell(next: ShownShortfall, record: PointsContinuationRecord | null, isSecondTry = false): boolean {
    const isAsked = isSecondTry || declinedAt !== occasion()
    if (isAsked) show(next, record)
    return isAsked
  }

  watch(conversation.pointsRequirement, (missing) => {
    if (!missing) return void (refused?.kind !== 'voice' && close())
    const { requirement, requestId } = missing
    if (!scope.isActive() || !requestId) return
    const turn = findPendingTurn(scope.ownerId(), requestId)
    const messageId = turn ? messageIdOf(turn) : requestId
    const isAsked = tell(requirement, turnRecord(requirement, messageId), messageId !== requestId)
    if (turn && !isAsked) showToast({ text: NOT_SENT, position: 'bottom' })
  })

  /** A text is named by its message, which keeps its name when it is sent again. */
  function turnRecord(requirement: PointsShortfall, requestId?: string): PointsContinuationRecord | null {
    const step = { ownerId: scope.ownerId(), chatId: scope.chatId(), startIntentId: requirement.startIntentId }
    if (!step.ownerId || !step.chatId) return null
    if (requirement.mode === 'background') return { ...step, kind: 'background-start', requestId }
    return requestId ? { ...step, kind: 'turn', requestId } : null
  }

  /** A story that begins by itself, or says why not. */
  const isStoryNoted = (): boolean =>
    listPointsContinuations(steadyStorage, scope.ownerId()).some(
      ({ record }) => record.kind === 'background-start' && conversation.isInTalk(record.chatId),
    )

  /** What the chat's record says to be missing, once somebody was told how that stands. */
  let told: PointsRequirement | null = null
  /** A chat goes on saying what was missing once. Only the balance tells whether it still is. */
  async function checkRecord(missing: PointsRequirement | null): Promise<void> {
    if (!missing || missing.requestId || missing === told || !scope.isActive() || isStoryNoted()) return
    // Something else may have been refused meanwhile, which is on the screen now.
    const isCurrent = whileSame(
      scope.capture(),
      () => conversation.pointsRequirement.value,
      () => shortfall.value,
    )
    const balance = await fetchPointsBalance().catch(() => null)
    if (!balance || !isCurrent()) return
    told = missing
    const { requirement } = missing
    const { requiredPoints, comparison, mode } = requirement
    const availablePoints = balance.availableMinor
    const isEnough = availablePoints > requiredPoints || (comparison === 'gte' && availablePoints === requiredPoints)
    // The chat says so for good, but whoever has given the story up doesn't want to hear of it at each start.
    const heardKey = `lumo.creation-story-waits:${scope.chatId()}`
    if (!isEnough) {
      steadyStorage.remove(heardKey)
      tell({ ...requirement, availablePoints }, turnRecord(requirement))
    } else if (mode === 'background' && !steadyStorage.get(heardKey)) {
      steadyStorage.set(heardKey, true)
      showToast({ text: NOT_BEGUN, isFailure: true })
    }
  }
  watch([conversation.pointsRequirement, () => scope.context().pageEpoch], ([missing]) => void checkRecord(missing))

  const voiceRecord = ({ requestId, voiceMessageId }: Omit<RefusedVoice, 'updatedAt'>): PointsContinuationRecord => ({
    kind: 'voice',
    ownerId: scope.ownerId(),
    chatId: scope.chatId(),
    requestId,
    voiceMessageId,
  })
  const voiceKey = ({ voiceMessageId, updatedAt }: RefusedVoice): string =>
    JSON.stringify([scope.ownerId(), voiceMessageId, updatedAt])
  watch(
    () => (scope.isActive() && scope.ownerId() ? refusedVoices() : []),
    (voices) => {
      const voice = voices.find((one) => one.updatedAt >= openedAt && !seenVoices.has(voiceKey(one)))
      if (!voice) return
      const isSecondTry = seenVoices.has(voice.voiceMessageId)
      seenVoices.add(voiceKey(voice)).add(voice.voiceMessageId)
      tell(VOICE_SHORTFALL, voiceRecord(voice), isSecondTry)
    },
  )
  onScopeDispose(
    subscribePointsArrived(() => {
      arrivals += 1
      // The next look at the chat tells it anew.
      if (!conversation.pointsRequirement.value?.requestId) conversation.clearPointsRequirement()
    }),
  )

  return {
    shortfall,
    show,
    tell,
    close,
    occasion,
    /** Somebody doesn't want to buy any. */
    decline(): void {
      declinedAt = occasion()
      close()
    },
    /** Notes what was refused, and leads to where points are sold. */
    purchase(): void {
      if (!shortfall.value) return
      const { ownerId, chatId } = refused ?? {}
      const isHere = ownerId === scope.ownerId() && conversation.isInTalk(chatId)
      const key = refused && isHere ? savePointsContinuation(steadyStorage, refused) : undefined
      if (key) setContinuationReturn(scope.ownerId(), key)
      close()
      void openPage(withQuery('/pages/me/points-buy', { continuationId: key }))
    },
    forget(): void {
      close()
      declinedAt = ''
      seenVoices.clear()
    },
  }
}
