import { computed, shallowRef } from 'vue'
import { showToast } from '@/platform/messages'
import { fetchHandoffRetryTarget } from '../../../chat/support/writing-contract'
import { confirmedAssetRefs } from '../../../chat/writing/contract-card'
import { generationRecoveryAction } from '../../../chat/writing/generation-attempt'
import type { WritingContract } from '../contract/writing-contract'
import { startedTaskOf } from '../generation/started-task'
import type { StoryGeneration } from '../generation/story-generation'
import type { WritingScope } from '../writing-scope'
import type { WritingStory } from '../writing-scope'

const WORDS = '刚才的故事写作失败了，请重新准备故事契约卡，等我确认后再开始写作。'
const IN_THE_WAY = '还有没发出去的内容，先发送或清空，再重新准备契约卡。'
const OTHER_PLACE = '最新契约归属暂时无法核实'
const NOT_YET = '最新任务还不能重试，请先核对状态'
const NOT_KNOWN = '原任务状态暂未确认，请稍后核对'

interface RetryParts {
  story: WritingStory
  contract: Pick<WritingContract, 'offer' | 'prepare'>
  generation: StoryGeneration
  /** The interviewer is answering, or something is being said. */
  isTalking(): boolean
  /** Says something in the name of its teller. */
  say(text: string, nativeWritingRetryOf: string): Promise<boolean>
}

/** Lets a story be written again whose writing has failed: the interviewer is asked for a new contract. */
export function createWritingRetry(scope: WritingScope, parts: RetryParts) {
  const { story, contract, generation } = parts
  const isRetrying = shallowRef(false)

  const failed = computed(() => {
    const now = generation.followed.value
    const project = story.project.value
    if (!now?.nativeHandoffId || generation.state.value !== 'failed') return null
    const isShown = now.storyId === scope.storyId() && now.chatId === scope.chatId() && story.isNativeStory(now.storyId)
    const isOwn = project?.storyId === now.storyId && project.ownerUserId === scope.ownerId()
    const isHere = isOwn && project.sessionId === scope.chatId() && confirmedAssetRefs(project) !== null
    const tracked = { storyId: now.storyId, nativeHandoffId: now.nativeHandoffId, taskId: now.taskId }
    const isOpen = contract.offer.value?.status !== 'awaiting_approval'
    return isShown && isHere && isOpen && generationRecoveryAction(generation.handoff.value, tracked) ? tracked : null
  })

  function refuse(text: string): false {
    showToast({ text })
    return false
  }

  async function ask({ storyId, nativeHandoffId }: { storyId: string; nativeHandoffId: string }): Promise<boolean> {
    const isSameStory = scope.capture(storyId)
    const isFree = (): boolean => isSameStory() && !parts.isTalking() && !story.isBusy.value && !story.guard.hasInput()
    const target = await fetchHandoffRetryTarget(nativeHandoffId)
    if (!isFree()) return false
    if (!target.ok) return refuse(target.message)
    const { data } = target
    if (data.storyId !== storyId || data.sessionId !== scope.chatId()) return refuse(OTHER_PLACE)
    const taskId = startedTaskOf(data, storyId)
    const newest = { storyId, nativeHandoffId: data.nativeHandoffId, taskId }
    if (taskId) generation.followHandoff({ ...newest, handoff: data })
    if (generationRecoveryAction(data, newest)) return parts.say(WORDS, data.nativeHandoffId)
    if (data.status !== 'awaiting_approval') return refuse(NOT_YET)
    void contract.prepare(data.nativeWritingProposalRef, { isForced: true })
    return true
  }

  return {
    isRetrying,
    isPossible: computed(() => failed.value !== null),
    async retry(): Promise<void> {
      const asked = failed.value
      if (!asked || isRetrying.value) return
      const isSameStory = scope.capture(asked.storyId)
      async function run(): Promise<boolean> {
        if (!asked || !isSameStory() || parts.isTalking() || story.isBusy.value || isRetrying.value) return false
        isRetrying.value = true
        try {
          return await ask(asked)
        } catch {
          return isSameStory() && refuse(NOT_KNOWN)
        } finally {
          isRetrying.value = false
        }
      }
      const key = `writing-retry:${scope.ownerId()}:${scope.chatId()}:${asked.nativeHandoffId}`
      await story.guard.request({ key, message: IN_THE_WAY, run })
    },
  }
}
