/*
 * Offers a retry for a followed handoff whose writing has failed, and carries it out on the newest
 * handoff that can be fetched. Whether it is offered is computed from local state alone; the step
 * itself goes through the story's guard and afterReply, and then decides again from the fetched
 * data. It ends with a message to the chat, with the preparation of a contract that still awaits
 * approval, or with a refusal whose reason is told.
 */
import { computed, shallowRef } from 'vue'
import { fetchHandoffRetryTarget } from '../../../chat/support/writing-contract-calls'
import { confirmedAssetRefs } from '../../../chat/writing/contract-card'
import { generationRecoveryAction } from '../../../chat/writing/generation-attempt'
import type { WritingContract } from '../contract/writing-contract'
import { startedTaskOf } from '../generation/started-task'
import type { StoryGeneration } from '../generation/story-generation'
import { BUSY } from '../../story/creation-commands'
import { BEGUN, GONE, refused, tellRefusal, type StepResult } from '../../story/step-result'
import type { ButtonWords } from '../../turns/button-words'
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
  words: ButtonWords
}

/** Lets a story be written again whose writing has failed: the interviewer is asked for a new contract. */
export function createWritingRetry(scope: WritingScope, parts: RetryParts) {
  const { story, contract, generation, words } = parts
  const isRetrying = shallowRef(false)

  const failed = computed(() => {
    const now = generation.followed.value
    const project = story.project.value
    if (!now?.nativeHandoffId || generation.state.value !== 'failed') return null
    const isShown = now.storyId === scope.storyId() && scope.isInTalk(now.chatId) && story.isNativeStory(now.storyId)
    const isOwn = project?.storyId === now.storyId && project.ownerUserId === scope.ownerId()
    const isHere = isOwn && scope.isInTalk(project.sessionId) && confirmedAssetRefs(project) !== null
    const tracked = { storyId: now.storyId, nativeHandoffId: now.nativeHandoffId, taskId: now.taskId }
    // An offer that awaits approval hides the retry, as the story can go on from there. No offer
    // at all counts as open.
    const isOpen = contract.offer.value?.status !== 'awaiting_approval'
    return isShown && isHere && isOpen && generationRecoveryAction(generation.handoff.value, tracked) ? tracked : null
  })

  async function ask({ storyId, nativeHandoffId }: { storyId: string; nativeHandoffId: string }): Promise<StepResult> {
    const isSameStory = scope.capture(storyId)
    const target = await fetchHandoffRetryTarget(nativeHandoffId)
    // Its teller has turned to something else, or has begun to say something.
    if (!isSameStory() || story.guard.hasInput()) return GONE
    if (!target.ok) return refused(target.message)
    const { data } = target
    if (data.storyId !== storyId || !scope.isInTalk(data.sessionId)) return refused(OTHER_PLACE)
    const taskId = startedTaskOf(data, storyId)
    // The fetched handoff may be a newer one than the one asked about: asked with h1 and answered
    // with h2, the following, the recovery check and the message all go by h2.
    const newest = { storyId, nativeHandoffId: data.nativeHandoffId, taskId }
    if (taskId) generation.followHandoff({ ...newest, handoff: data })
    // Comes before the status check: a handoff that can be recovered is asked for anew in the
    // chat, and only one that can't may lead to its waiting contract.
    if (generationRecoveryAction(data, newest)) return words.say(WORDS, { nativeWritingRetryOf: data.nativeHandoffId })
    if (data.status !== 'awaiting_approval') return refused(NOT_YET)
    // Not awaited, so the step counts as begun while the contract is still being prepared.
    void contract.prepare(data.nativeWritingProposalRef, { isForced: true })
    return BEGUN
  }

  return {
    isRetrying,
    isPossible: computed(() => failed.value !== null),
    async retry(): Promise<void> {
      const asked = failed.value
      if (!asked || isRetrying.value) return
      const isSameStory = scope.capture(asked.storyId)
      async function run(): Promise<StepResult> {
        // Checked again because the guard and afterReply may call this later than the tap: by then
        // another story may be open or another retry under way.
        if (!asked || !isSameStory() || isRetrying.value) return GONE
        if (story.isBusy.value) return refused(BUSY)
        isRetrying.value = true
        try {
          // The await matters: without it a rejected call would pass by the catch, and the finally
          // would clear isRetrying while the call is still running.
          return await ask(asked)
        } catch {
          return isSameStory() ? refused(NOT_KNOWN) : GONE
        } finally {
          isRetrying.value = false
        }
      }
      // Names the owner, chat and handoff, so that a repeated tap yields the same key and the
      // retry of another handoff a different one.
      const key = `writing-retry:${scope.ownerId()}:${scope.chatId()}:${asked.nativeHandoffId}`
      const step = { key, message: IN_THE_WAY, run: () => words.afterReply(run) }
      tellRefusal(await story.guard.request(step))
    },
  }
}
