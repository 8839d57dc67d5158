/*
 * Orders the writing of a story and sorts the answer into begun, unheard or refused. `start` turns
 * away repeated orders, notes the order, sends it through `order`, and takes the note back only
 * when the outcome is known and the same visit still lasts. Errors pass through `refusalOf`, whose
 * kind decides whether the person sees a shortfall, a new assessment, a toast or a question. A yes
 * to that question runs `start` once more with the confirmation set.
 */
import { failureFacts, isOutcomeUnknown } from '@/api/api-client-error'
import { isChinese } from '@/lib/chinese-text'
import { isObjectRecord } from '@/lib/object-record'
import { showModal, showToast } from '@/platform/messages'
import { isPointsInsufficientError } from '../../../billing/points-shortfall'
import type { CreationChatApi } from '../../../chat/api/creation-chat-api'
import {
  normalizeStorySelectionCode,
  STORY_CARD_STATUS_COPY,
  storyCardBlockerMessage,
  storyCardBlockers,
  type StoryCardStatus,
} from '../../../chat/story-card-status'
import type { OneAtATime } from '../../story/one-at-a-time'
import type { WritingScope } from '../writing-scope'
import { fetchGenerationBySource } from './generation-by-source'
import { NOT_KNOWN, type OpenOrders } from './open-orders'
import type { WrittenStories } from './written-stories'

interface StartParts {
  api: Pick<CreationChatApi, 'generateStory'>
  work: OneAtATime
  orders: OpenOrders
  written: Pick<WrittenStories, 'isKnown' | 'isGenerated' | 'openGenerated'>
  /** The story is on its way. */
  onBegun(storyId: string, taskId: string): void
  showShortfall(): void
  reassess(): Promise<void>
}

type Refusal =
  | { kind: 'points' | 'not-ready' | 'failed' }
  | { kind: 'selection'; code: StoryCardStatus; blockers: string[] }
/** "unheard": the story may be on its way. */
type Outcome = { kind: 'begun'; taskId: string } | { kind: 'unheard' } | Refusal

/** Begins to write a story that was led by buttons. True when it is on its way. */
export function createWritingStart(scope: WritingScope, parts: StartParts) {
  const { api, work, orders, written } = parts

  async function order(storyId: string, isConfirmed: boolean): Promise<Outcome> {
    try {
      // Its offer may only stand there because the stories couldn't be read.
      const first = written.isKnown() ? null : await findFirst(storyId, { kind: 'unheard' })
      // With the stories unread, a running one counts as begun and a lookup without an answer ends
      // as unheard, so nothing is ordered blindly. Only a missing or failed one goes on to the
      // order.
      if (first) return first
      const reply = await api.generateStory({ storyId, ...(isConfirmed && { confirmLegacy: true }) })
      const taskId = isObjectRecord(reply) && typeof reply.taskId === 'string' ? reply.taskId : ''
      // The order may have been taken even if the reply names no task, so this isn't a failure;
      // the note stays and the lookup settles it.
      return taskId ? { kind: 'begun', taskId } : { kind: 'unheard' }
    } catch (error) {
      if (isOutcomeUnknown(error)) return { kind: 'unheard' }
      const refusal = refusalOf(error)
      // A refusal other than for points may only mean that an earlier order got there first, so a
      // running story turns it into begun. If the lookup can't tell, the refusal stands.
      return refusal.kind === 'points' ? refusal : ((await findFirst(storyId)) ?? refusal)
    }
  }

  /** A second yes, as on another phone, finds the story that the first one has begun. */
  async function findFirst(storyId: string, ifUnknown: Outcome | null = null): Promise<Outcome | null> {
    const found = await fetchGenerationBySource('story', storyId)
    if (found.kind === 'unknown') return ifUnknown
    return found.kind === 'running' ? { kind: 'begun', taskId: found.taskId } : null
  }

  async function start(storyId: string, { isConfirmed = false } = {}): Promise<boolean> {
    if (work.isBusy.value || !scope.isFollowing()) return false
    if (orders.isUnheard(storyId)) {
      showToast({ text: NOT_KNOWN })
      return false
    }
    if (written.isGenerated(storyId)) {
      written.openGenerated(storyId)
      return false
    }
    const isCurrent = scope.capture()
    // Noted before the call leaves, so that an answer that gets lost still blocks a second order
    // until `OpenOrders` has found out what became of it.
    orders.note(storyId)
    const end = work.begin()
    // Work ends before the question is put, since the second run would otherwise stop at its own
    // busy check.
    const outcome = await order(storyId, isConfirmed).finally(end)
    // What nobody was there to hear is looked up at the next visit.
    if (outcome.kind === 'unheard' || !isCurrent()) return false
    // Must come before the second run below, which would stop at `isUnheard` if the note still
    // stood.
    orders.settle(storyId)
    if (outcome.kind === 'begun') {
      parts.onBegun(storyId, outcome.taskId)
      return true
    }
    if (outcome.kind !== 'selection') await explain(outcome.kind)
    else if (await wantsItAnyway(outcome)) return isCurrent() && start(storyId, { isConfirmed: true })
    return false
  }

  async function explain(kind: 'points' | 'not-ready' | 'failed'): Promise<void> {
    if (kind === 'points') parts.showShortfall()
    else if (kind === 'not-ready') await parts.reassess()
    else showToast({ text: '生成启动失败，请稍后重试', isFailure: true })
  }

  return start
}

async function wantsItAnyway(refusal: Extract<Refusal, { kind: 'selection' }>): Promise<boolean> {
  const { code, blockers } = refusal
  // Only this code can be overruled by the person. For any other the toast gives the reason and
  // the order ends.
  if (code !== 'needs_reconfirm') {
    showToast({ text: STORY_CARD_STATUS_COPY[code], isFailure: true })
    return false
  }
  const content = storyCardBlockerMessage({ code, blockers: blockers.filter(isChinese) })
  const answer = await showModal({ title: '确认按当前材料开写', content, confirmText: '确认开写', cancelText: '取消' })
  return answer === 'confirmed'
}

const NOT_READY = ['creation_not_ready', 'creation_unavailable']
const NOT_READY_SIGNS = ['material_snapshot_stale', 'not_ready']

/**
 * The checks go from the narrowest to the widest: points, then a selection code found in the
 * server code or else in the message, then the status.
 */
function refusalOf(error: unknown): Refusal {
  if (isPointsInsufficientError(error)) return { kind: 'points' }
  const { serverCode = '', message = '', status, fieldErrors = [] } = failureFacts(error)
  const code = normalizeStorySelectionCode(serverCode) ?? normalizeStorySelectionCode(message)
  if (code) return { kind: 'selection', code, blockers: storyCardBlockers({ fieldErrors }) }
  const hasSign = fieldErrors.some((field) => NOT_READY_SIGNS.some((sign) => field.message?.includes(sign)))
  // For example, a 422 with neither code nor field errors is not ready, and so is one with a field
  // message containing 'material_snapshot_stale'. A 422 with an unlisted code and no field errors
  // has failed, as has any other status.
  const isNotReady = NOT_READY.includes(serverCode) || hasSign || (fieldErrors.length === 0 && !serverCode)
  return { kind: status === 422 && isNotReady ? 'not-ready' : 'failed' }
}
