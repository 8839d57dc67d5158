import { ApiClientError } from '@/api/api-client-error'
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
import { UNTITLED, type StoryGeneration } from './story-generation'
import type { WrittenStories } from './written-stories'

interface StartParts {
  api: Pick<CreationChatApi, 'generateStory'>
  work: OneAtATime
  written: Pick<WrittenStories, 'isGenerated' | 'openGenerated'>
  generation: Pick<StoryGeneration, 'follow' | 'float'>
  titleOf(storyId: string): string
  refreshInbox(): void
  showShortfall(): void
  reassess(): Promise<void>
}

type Refusal =
  | { kind: 'points' | 'not-ready' | 'failed' }
  | { kind: 'selection'; code: StoryCardStatus; blockers: string[] }

/** Begins to write a story that was led by buttons. True when it is on its way. */
export function createWritingStart(scope: WritingScope, parts: StartParts) {
  const { api, work, written, generation } = parts

  async function request(storyId: string, isConfirmed: boolean): Promise<Refusal | string | null> {
    const isCurrent = scope.capture()
    try {
      const reply = await api.generateStory({ storyId, ...(isConfirmed && { confirmLegacy: true }) })
      const taskId = isObjectRecord(reply) && typeof reply.taskId === 'string' ? reply.taskId : ''
      return isCurrent() ? taskId : null
    } catch (error) {
      return isCurrent() ? refusalOf(error) : null
    }
  }

  async function start(storyId: string, { isConfirmed = false } = {}): Promise<boolean> {
    if (work.isBusy.value || !scope.isFollowing()) return false
    if (written.isGenerated(storyId)) {
      written.openGenerated(storyId)
      return false
    }
    const isCurrent = scope.capture()
    const end = work.begin()
    const outcome = await request(storyId, isConfirmed).finally(end)
    if (outcome === null) return false
    if (typeof outcome !== 'string') {
      if (outcome.kind !== 'selection') await explain(outcome.kind)
      else if (await wantsItAnyway(outcome)) return isCurrent() && start(storyId, { isConfirmed: true })
      return false
    }
    const title = parts.titleOf(storyId) || UNTITLED
    generation.follow({ storyId, taskId: outcome, chatId: scope.chatId(), title })
    generation.float.show()
    parts.refreshInbox()
    return outcome !== ''
  }

  async function explain(kind: 'points' | 'not-ready' | 'failed'): Promise<void> {
    if (kind === 'points') parts.showShortfall()
    else if (kind === 'not-ready') await parts.reassess()
    else showToast({ text: '生成启动失败，请稍后重试' })
  }

  return start
}

async function wantsItAnyway(refusal: Extract<Refusal, { kind: 'selection' }>): Promise<boolean> {
  const { code, blockers } = refusal
  if (code !== 'needs_reconfirm') {
    showToast({ text: STORY_CARD_STATUS_COPY[code] })
    return false
  }
  const content = storyCardBlockerMessage({ code, blockers: blockers.filter(isChinese) })
  const answer = await showModal({ title: '确认按当前材料开写', content, confirmText: '确认开写', cancelText: '取消' })
  return answer === 'confirmed'
}

const NOT_READY = ['creation_not_ready', 'creation_unavailable']
const NOT_READY_SIGNS = ['material_snapshot_stale', 'not_ready']

function refusalOf(error: unknown): Refusal {
  if (isPointsInsufficientError(error)) return { kind: 'points' }
  if (!(error instanceof ApiClientError)) return { kind: 'failed' }
  const { serverCode = '', message, status, fieldErrors } = error
  const code = normalizeStorySelectionCode(serverCode) ?? normalizeStorySelectionCode(message)
  if (code) return { kind: 'selection', code, blockers: storyCardBlockers(error) }
  const hasSign = fieldErrors.some((field) => NOT_READY_SIGNS.some((sign) => field.message?.includes(sign)))
  const isNotReady = NOT_READY.includes(serverCode) || hasSign || (fieldErrors.length === 0 && !serverCode)
  return { kind: status === 422 && isNotReady ? 'not-ready' : 'failed' }
}
