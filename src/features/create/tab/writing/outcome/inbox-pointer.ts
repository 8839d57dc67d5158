import { getAccountState } from '@/features/account/account-state'
import { showToast } from '@/platform/messages'
import { takeStoryOrder } from '../../../stories/story-order'
import { createStoryInboxApi } from '../../../stories/inbox/story-inbox-api'
import {
  clearStoryInboxConversation,
  readStoryInboxConversation,
  readStoryInboxPointerFor,
  type StoryInboxPointer,
} from '../../../stories/inbox/story-inbox-pointer'
import { pageChatApi } from '../../../test-scenarios/test-scenario-state'
import { fetchGenerationBySource } from '../generation/generation-by-source'
import type { InboxView } from '../generation/inbox-view'
import { UNTITLED, type StoryGeneration } from '../generation/story-generation'
import type { WritingScope, WritingStory } from '../writing-scope'

const HAS_FAILED = '本次生成已结束，请在故事对话中重新确认后再试'

interface PointerParts {
  inbox: InboxView
  generation: StoryGeneration
  story: Pick<WritingStory, 'turnTo' | 'refresh'>
  write(storyId: string): Promise<unknown>
  openChat(chatId: string): Promise<unknown>
}

/**
 * Goes on with a story that another page has sent its teller here for. How its writing gets along is shown anywhere. Only if there is
 * something to do for it, its teller is led to where it was told.
 */
export function createInboxPointer(scope: WritingScope, parts: PointerParts) {
  const { inbox, generation, story, write, openChat } = parts

  /** Whether nobody has pointed to something else meanwhile. */
  const isStillMeant = ({ storyId, createdAt, creationTaskId }: StoryInboxPointer): boolean => {
    const stored = readStoryInboxConversation()
    return stored?.storyId === storyId && stored.createdAt === createdAt && stored.creationTaskId === creationTaskId
  }

  /** Opens the talk in which a story was begun, and the story in it. */
  async function leadTo(storyId: string, chatId: string): Promise<void> {
    if (!scope.isInTalk(chatId)) await openChat(chatId)
    if (scope.storyId() === storyId) return
    story.turnTo({ storyId, chatId })
    if (scope.storyId() === storyId) await story.refresh(storyId)
  }

  /** What has failed, or was never ordered, is said yes to where it was told. */
  async function leadToTalk(pointer: StoryInboxPointer, isCurrent: () => boolean): Promise<void> {
    const { storyId } = pointer
    const project = await pageChatApi.fetchCreationProject(storyId).catch(() => undefined)
    // What couldn't be read is asked for at the next visit.
    if (project === undefined || !isCurrent() || !isStillMeant(pointer)) return
    clearStoryInboxConversation(pointer)
    if (project?.sessionId) await leadTo(storyId, project.sessionId)
  }

  async function showTask(pointer: StoryInboxPointer, creationTaskId: string, isCurrent: () => boolean): Promise<void> {
    const task = await createStoryInboxApi().readCreationTask(creationTaskId)
    if (!isCurrent() || !isStillMeant(pointer)) return
    if (!task.ok) {
      // A task that is gone would be asked for at every visit.
      if (task.status === 404) clearStoryInboxConversation(pointer)
      return void showToast({ text: '暂时无法读取创作进度，请稍后查看原任务' })
    }
    clearStoryInboxConversation(pointer)
    const { storyId } = pointer
    const { state, publicChatId, title } = task.data
    if (state === 'failed' && publicChatId) await leadTo(storyId, publicChatId)
    const isHere = scope.capture()
    const account = getAccountState()
    const accountId = account.getAccountId() ?? ''
    await inbox.store.acceptCreationTask(task.data, { accountId, generation: account.getSessionGeneration() })
    if (!isHere()) return
    generation.follow({ creationTaskId, storyId, chatId: scope.chatId(), title: title || pointer.title || UNTITLED })
    generation.float.show({ staysOpen: true })
  }

  async function showGeneration(pointer: StoryInboxPointer, isCurrent: () => boolean): Promise<void> {
    const { storyId, title } = pointer
    const found = await fetchGenerationBySource('story', storyId)
    if (!isCurrent() || !isStillMeant(pointer)) return
    if (found.kind === 'unknown') return void showToast({ text: '暂时无法读取生成状态，可稍后按原任务查看' })
    const isOrdered = takeStoryOrder(storyId)
    if (found.kind === 'running') {
      clearStoryInboxConversation(pointer)
      generation.follow({ storyId, taskId: found.taskId, chatId: scope.chatId(), title: title || UNTITLED })
      generation.float.show({ staysOpen: true })
      void inbox.store.refresh({ preserveHistory: true })
    } else if (isOrdered) {
      clearStoryInboxConversation(pointer)
      await write(storyId)
    } else {
      // A story that nobody has ordered has its contract there, which asks by itself.
      if (found.kind === 'failed') showToast({ text: HAS_FAILED, isFailure: true })
      await leadToTalk(pointer, isCurrent)
    }
  }

  return {
    /** The pointer that this talk shows. */
    read: (): StoryInboxPointer | null => readStoryInboxPointerFor(scope.chatId(), scope.isInTalk),
    async resume(): Promise<void> {
      if (!scope.isFollowing()) return
      const isCurrent = scope.capture()
      const pointer = readStoryInboxConversation()
      if (!pointer || pointer.reason === 'first-info-saved') return
      const { reason, storyId, creationTaskId, nativeHandoffId, taskId = '', title } = pointer
      if (reason === 'generation-failed') await leadToTalk(pointer, isCurrent)
      else if (creationTaskId) await showTask(pointer, creationTaskId, isCurrent)
      else if (nativeHandoffId) {
        generation.followHandoff({ storyId, nativeHandoffId, taskId, title, staysOpen: true })
        clearStoryInboxConversation(pointer)
      } else await showGeneration(pointer, isCurrent)
    },
  }
}
