import { onScopeDispose, watch } from 'vue'
import { subscribePointsArrived } from '@/features/wallet/points-arrived'
import { showToast } from '@/platform/messages'
import { storage } from '@/platform/storage'
import {
  clearContinuationReturn,
  findPointsContinuation,
  readContinuationReturn,
  readPointsContinuation,
  removePointsContinuation,
  type PointsContinuationRecord,
} from '../../../billing/points-continuation'
import { decodePointsShortfall } from '../../../billing/points-shortfall'
import { creationPath, postCreation } from '../../../chat/api/creation-request'
import { findPendingTurn } from '../../../chat/records/pending-turns'
import type { ConversationRoom } from '../../conversation/conversation-room'
import type { WritingScope } from '../writing-scope'
import type { PointsShortage } from './points-shortage'

/** Steps that are taken up where they belong. */
const OF_OTHERS = ['background-resume', 'writing'] as const

export interface PointsResumeParts {
  shortage: Pick<PointsShortage, 'show' | 'close'>
  /** Nothing can be sent just now, or the page only reads. */
  isHeld(): boolean
  openChat(chatId: string): Promise<unknown>
  /** Says whether the question that a text answers is on the screen. */
  confirmRendered?(chatId: string, deliveryId: string): Promise<boolean>
  /** Sends a spoken message again. False when points are still missing. */
  retryVoice?(voice: { requestId: string; voiceMessageId: string }): Promise<boolean>
}

/** Goes on by itself with what was refused for lack of points. */
export function createPointsResume(scope: WritingScope, { conversation }: ConversationRoom, parts: PointsResumeParts) {
  const { shortage } = parts
  let isResuming = false
  /** Points have come since the last try began. */
  let hasArrived = false
  /** The record for which another chat was opened. */
  let opened = ''

  const mayResume = (): boolean => {
    const isReady = scope.isFollowing() && conversation.restoreState.value === 'ready' && !parts.isHeld()
    return isReady && scope.ownerId() !== ''
  }

  /** What somebody has just bought points for, or else what waits in this chat. */
  function findStep(): { record: PointsContinuationRecord; marker: string } | null {
    const ownerId = scope.ownerId()
    const marker = readContinuationReturn(ownerId)
    const bought = marker ? readPointsContinuation(storage, ownerId, marker) : null
    // The contract itself takes up the yes to it. Its chat only has to be open.
    const isContractHere = bought?.kind === 'writing' && bought.chatId === scope.chatId()
    if (isContractHere) clearContinuationReturn(ownerId, marker)
    else if (bought) return bought.kind === 'background-resume' ? null : { record: bought, marker }
    const record = findPointsContinuation(storage, ownerId, { chatId: scope.chatId(), excludeKind: OF_OTHERS })
    return record && { record, marker: '' }
  }

  /** True when nothing is left to do for it. */
  async function goOn(record: PointsContinuationRecord): Promise<boolean> {
    const { kind, ownerId, chatId, requestId = '', startIntentId = '' } = record
    if (kind === 'background-start') {
      if (startIntentId.trim())
        await postCreation(creationPath`/chats/${chatId}/start-after-recharge`, { startIntentId })
      else showToast({ text: '启动信息已失效，请刷新状态' })
      return startIntentId.trim() !== ''
    }
    if (record.kind !== 'voice') {
      const isSent = await conversation.resendPendingTurn(requestId, parts.confirmRendered, record)
      // A text that was sent again under a new id, or thrown away, is no longer waited for.
      return isSent || findPendingTurn(ownerId, requestId) === null
    }
    // A new refusal is told by the message itself.
    return (await parts.retryVoice?.(record)) ?? true
  }

  function finish(record: PointsContinuationRecord, marker: string): void {
    removePointsContinuation(storage, record.ownerId, record)
    clearContinuationReturn(record.ownerId, marker)
    shortage.close()
    if (record.kind === 'background-start') void conversation.refreshLatest().catch(() => undefined)
    if (conversation.pointsRequirement.value?.requestId === record.requestId) conversation.clearPointsRequirement()
  }

  function explain(failure: unknown, record: PointsContinuationRecord): void {
    const missing = decodePointsShortfall(failure)
    if (missing) shortage.show(missing, { ...record, startIntentId: missing.startIntentId ?? record.startIntentId })
    else showToast({ text: '继续结果暂未确认，请刷新查看' })
  }

  async function resume(): Promise<void> {
    const step = isResuming || !mayResume() ? null : findStep()
    if (!step) return
    const { record, marker } = step
    if (record.chatId !== scope.chatId()) {
      const key = JSON.stringify([scope.context().pageEpoch, marker])
      if (opened !== key) void parts.openChat(record.chatId)
      opened = key
      return
    }
    isResuming = true
    hasArrived = false
    const isDone = await tryStep(record, marker)
    isResuming = false
    if ((isDone && !marker) || hasArrived) await resume()
  }

  async function tryStep(record: PointsContinuationRecord, marker: string): Promise<boolean> {
    const isCurrent = scope.capture()
    try {
      const isDone = (await goOn(record)) && isCurrent()
      if (isDone) finish(record, marker)
      return isDone
    } catch (failure) {
      if (isCurrent()) explain(failure, record)
      return false
    }
  }

  watch(mayResume, (isNow) => void (isNow && resume()), { immediate: true })
  onScopeDispose(
    subscribePointsArrived(() => {
      hasArrived = true
      void resume()
    }),
  )
  return { resume }
}
