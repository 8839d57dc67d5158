import { shallowRef, watch } from 'vue'
import { withQuery } from '@/lib/query'
import { openPage } from '@/platform/page-host'
import { storage } from '@/platform/storage'
import {
  savePointsContinuation,
  setContinuationReturn,
  type PointsContinuationRecord,
} from '../../../billing/points-continuation'
import type { PointsShortfall } from '../../../billing/points-shortfall'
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

const VOICE_SHORTFALL: ShownShortfall = { requiredPoints: 0, comparison: 'gt' }

/** Says how many points are missing, and keeps what was refused until they are bought. */
export function createPointsShortage(
  scope: WritingScope,
  { conversation }: Pick<ConversationRoom, 'conversation'>,
  /** The spoken messages of the open chat that wait for points. */
  refusedVoices: () => readonly RefusedVoice[] = () => [],
) {
  const shortfall = shallowRef<ShownShortfall | null>(null)
  /** What a purchase would go on with. */
  let refused: PointsContinuationRecord | null = null
  const seenVoices = new Set<string>()
  /** Whoever comes back has been told of what was refused before, and may have points by now. */
  const openedAt = Date.now()

  function show(next: ShownShortfall, record: PointsContinuationRecord | null = null): void {
    shortfall.value = next
    refused = record
  }
  function close(): void {
    shortfall.value = null
    refused = null
  }

  watch(conversation.pointsRequirement, (missing) => {
    if (!missing) return void (refused?.kind !== 'voice' && close())
    if (!scope.isActive()) return
    const { requirement, requestId } = missing
    show(requirement, turnRecord(requirement, requestId))
  })

  function turnRecord(requirement: PointsShortfall, requestId?: string): PointsContinuationRecord | null {
    const step = { ownerId: scope.ownerId(), chatId: scope.chatId(), startIntentId: requirement.startIntentId }
    if (!step.ownerId || !step.chatId) return null
    if (requirement.mode === 'background') return { ...step, kind: 'background-start', requestId }
    return requestId ? { ...step, kind: 'turn', requestId } : null
  }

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
      seenVoices.add(voiceKey(voice))
      show(VOICE_SHORTFALL, voiceRecord(voice))
    },
  )

  return {
    shortfall,
    show,
    close,
    /** Notes what was refused, and leads to where points are sold. */
    purchase(): void {
      if (!shortfall.value) return
      const { ownerId, chatId } = refused ?? {}
      const isHere = ownerId === scope.ownerId() && chatId === scope.chatId()
      const key = refused && isHere ? savePointsContinuation(storage, refused) : undefined
      if (key) setContinuationReturn(scope.ownerId(), key)
      close()
      void openPage(withQuery('/pages/me/points-buy', { continuationId: key }))
    },
    forget(): void {
      close()
      seenVoices.clear()
    },
  }
}
