import { onScopeDispose, watch } from 'vue'
import { isRefusal } from '@/api/api-client-error'
import { subscribePointsArrived } from '@/features/wallet/points-arrived'
import { showToast } from '@/platform/messages'
import { steadyStorage } from '@/platform/steady-storage'
import {
  clearContinuationReturn,
  listPointsContinuations,
  readContinuationReturn,
  removePointsContinuation,
  type PointsContinuationRecord,
  type StoredContinuation,
} from '../../../billing/points-continuation'
import { decodePointsShortfall } from '../../../billing/points-shortfall'
import { creationPath, postCreation } from '../../../chat/api/creation-request'
import { isRetryBlocked, messageIdOf, standingOf } from '../../../chat/ledger/standing'
import { listPendingTurns, type PendingTurn } from '../../../chat/records/pending-turns'
import { pageChatApi } from '../../../test-scenarios/test-scenario-state'
import type { ConversationRoom } from '../../conversation/conversation-room'
import type { WritingScope } from '../writing-scope'
import { NOT_BEGUN, type PointsShortage } from './points-shortage'

/**
 * "done": nothing waits any more, also because the server takes it no longer. "refused": points are still missing. "unheard": the
 * call was lost, and nobody knows.
 */
export type WaitingStepEnd = 'done' | 'refused' | 'unheard'

type RecordOf<Kind> = Extract<PointsContinuationRecord, { kind: Kind }>

/** The yes to a contract, which can only be given while that is on the screen. */
export interface WaitingYes {
  mayRepeat(): boolean
  repeat(record: RecordOf<'writing'>): Promise<WaitingStepEnd>
}

export interface PointsResumeParts {
  shortage: Pick<PointsShortage, 'tell' | 'close' | 'occasion'>
  /** Nothing can be sent just now, or the page only reads. */
  isHeld(): boolean
  openChat(chatId: string): Promise<unknown>
  /** Says whether the question that a text answers is on the screen. */
  confirmRendered?(chatId: string, deliveryId: string): Promise<boolean>
  /** Sends a spoken message again. */
  retryVoice?(voice: { requestId: string }): Promise<WaitingStepEnd>
  yes?: WaitingYes
}

/** After a lost call. Later the next visit tries again, or points that arrive. */
const PAUSES_MS = [2000, 10_000, 30_000]

/** How a step was tried last. */
interface Trial {
  occasion: string
  lostCalls: number
  /** The pause after a lost call is over. After a refusal none ends. */
  mayRepeat: boolean
}

/**
 * Goes on by itself with everything that was refused for lack of points. Each step is tried once in a visit, and again when
 * points have arrived.
 */
export function createPointsResume(scope: WritingScope, { conversation }: ConversationRoom, parts: PointsResumeParts) {
  const { shortage, yes } = parts
  const trials = new Map<string, Trial>()
  const timers = new Set<ReturnType<typeof setTimeout>>()
  let isResuming = false
  /** The step for which another chat was opened. */
  let opened = ''

  const mayResume = (): boolean => {
    const isReady = scope.isFollowing() && conversation.restoreState.value === 'ready' && !parts.isHeld()
    return isReady && scope.ownerId() !== ''
  }

  function isDue({ key, record }: StoredContinuation): boolean {
    const last = trials.get(key)
    const isOpen = record.kind !== 'writing' || Boolean(yes?.mayRepeat())
    return isOpen && (last?.occasion !== shortage.occasion() || last.mayRepeat)
  }

  /** What somebody has just bought points for, or else what waits in this talk. Halted work belongs to "my stories". */
  function findStep(): StoredContinuation | undefined {
    const ownerId = scope.ownerId()
    const marker = readContinuationReturn(ownerId)
    const waiting = listPointsContinuations(steadyStorage, ownerId).filter(
      ({ record }) => record.kind !== 'background-resume',
    )
    const bought = waiting.find(({ key }) => key === marker)
    if (bought && (!conversation.isInTalk(bought.record.chatId) || isDue(bought))) return bought
    return waiting.find((step) => conversation.isInTalk(step.record.chatId) && isDue(step))
  }

  /** The text as it is now: it may have been sent again under another id. */
  const findText = (ownerId: string, id: string): PendingTurn | undefined =>
    listPendingTurns(ownerId).find((turn) => [messageIdOf(turn), turn.clientRequestId].includes(id))

  async function sendText({ ownerId, requestId: id }: RecordOf<'turn'>): Promise<WaitingStepEnd> {
    const turn = findText(ownerId, id)
    // It has arrived, was thrown away, or says itself why it can't be sent.
    if (!turn || isRetryBlocked(turn)) return 'done'
    const { clientRequestId: requestId, chatId } = turn
    const reference = { kind: 'turn', ownerId, chatId: chatId ?? '', requestId } as const
    await conversation.resendPendingTurn(requestId, parts.confirmRendered, reference)
    const after = findText(ownerId, id)
    if (!after || standingOf(after) === 'accepted') return 'done'
    return conversation.pointsRequirement.value?.requestId === after.clientRequestId ? 'refused' : 'unheard'
  }

  async function startStory({ chatId, startIntentId = '' }: RecordOf<'background-start'>): Promise<WaitingStepEnd> {
    // Once its story is begun, a talk goes on in another chat: its teller has asked for that once more, perhaps in another window.
    if ((await pageChatApi.fetchChat(chatId)).foregroundChat) return 'done'
    if (startIntentId.trim()) {
      await postCreation(creationPath`/chats/${chatId}/start-after-recharge`, { startIntentId })
      return 'done'
    }
    showToast({ text: '启动信息已失效，请刷新状态' })
    return 'refused'
  }

  async function goOn(record: PointsContinuationRecord): Promise<WaitingStepEnd> {
    if (record.kind === 'turn') return sendText(record)
    if (record.kind === 'background-start') return startStory(record)
    if (record.kind === 'writing') return yes ? yes.repeat(record) : 'unheard'
    return record.kind === 'voice' && parts.retryVoice ? parts.retryVoice(record) : 'done'
  }

  function forget({ key, record }: StoredContinuation): void {
    removePointsContinuation(steadyStorage, record.ownerId, record)
    clearContinuationReturn(record.ownerId, key)
    trials.delete(key)
  }

  /** Nothing more is said of points that aren't missing any longer. */
  function settle({ kind, ownerId, requestId }: PointsContinuationRecord): void {
    shortage.close()
    if (kind === 'background-start') void conversation.refreshLatest().catch(() => undefined)
    const { requestId: missingId } = conversation.pointsRequirement.value ?? {}
    const isSent = missingId !== undefined && findText(ownerId, missingId) === undefined
    if (isSent || (kind === 'background-start' && missingId === requestId)) conversation.clearPointsRequirement()
  }

  function explain(failure: unknown, record: PointsContinuationRecord): WaitingStepEnd {
    const missing = decodePointsShortfall(failure)
    if (missing) {
      shortage.tell(missing, { ...record, startIntentId: missing.startIntentId ?? record.startIntentId })
      return 'refused'
    }
    const isOver = isRefusal(failure)
    showToast({ text: isOver ? NOT_BEGUN : '继续结果暂未确认，请刷新查看', isFailure: isOver })
    return isOver ? 'done' : 'unheard'
  }

  /** Notes how a try has ended that points may still be missing for. */
  function noteTrial({ key }: StoredContinuation, occasion: string, end: 'refused' | 'unheard'): void {
    const last = trials.get(key)
    const lostCalls = end === 'unheard' ? (last?.occasion === occasion ? last.lostCalls : 0) + 1 : 0
    const pauseMs = PAUSES_MS[lostCalls - 1]
    const trial: Trial = { occasion, lostCalls, mayRepeat: false }
    trials.set(key, trial)
    if (pauseMs === undefined) return
    // The timer itself says that the pause is over: it may end a moment before the clock says so.
    const timer = setTimeout(() => {
      timers.delete(timer)
      trial.mayRepeat = true
      void resume()
    }, pauseMs)
    timers.add(timer)
  }

  async function resume(): Promise<void> {
    const step = isResuming || !mayResume() ? undefined : findStep()
    if (!step) return
    const { key, record } = step
    if (!conversation.isInTalk(record.chatId)) {
      const way = JSON.stringify([scope.context().pageEpoch, key])
      if (opened !== way) void parts.openChat(record.chatId)
      opened = way
      return
    }
    isResuming = true
    const occasion = shortage.occasion()
    const isCurrent = scope.capture()
    const end = await goOn(record).catch((failure: unknown) => (isCurrent() ? explain(failure, record) : 'unheard'))
    isResuming = false
    // The refusal shows in its chat: nobody has to be led there again.
    if (end === 'refused') clearContinuationReturn(record.ownerId, key)
    if (end === 'done') forget(step)
    else noteTrial(step, occasion, end)
    if (end === 'done' && isCurrent()) settle(record)
    await resume()
  }

  watch([mayResume, () => Boolean(yes?.mayRepeat())], () => void resume(), { immediate: true })
  onScopeDispose(subscribePointsArrived(() => void resume()))
  onScopeDispose(() => timers.forEach(clearTimeout))
  return { resume }
}
