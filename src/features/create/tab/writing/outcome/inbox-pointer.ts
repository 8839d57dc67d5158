import { getAccountState } from '@/features/account/account-state'
import { showToast } from '@/platform/messages'
import type { CreationProject } from '../../../project/creation-project'
import { takeStoryOrder } from '../../../stories/story-order'
import { createStoryInboxApi } from '../../../stories/inbox/story-inbox-api'
import {
  clearStoryInboxConversation,
  readStoryInboxConversation,
  readStoryInboxPointerFor,
  type StoryInboxPointer,
} from '../../../stories/inbox/story-inbox-pointer'
import { fetchGenerationBySource } from '../generation/generation-by-source'
import type { InboxView } from '../generation/inbox-view'
import { UNTITLED, type StoryGeneration } from '../generation/story-generation'
import type { WritingScope } from '../writing-scope'

const HAS_FAILED = '本次生成已结束，请在故事对话中重新确认后再试'

interface PointerParts {
  inbox: InboxView
  generation: StoryGeneration
  focusStory(storyId: string): void
  /** The story in the making, as far as it was read. */
  project(): CreationProject | null
  write(storyId: string): Promise<unknown>
  isOpenChat(chatId: string): boolean
  openChat(chatId: string): Promise<unknown>
}

/** Goes on with a story that another page has sent its teller here for. */
export function createInboxPointer(scope: WritingScope, parts: PointerParts) {
  const { inbox, generation, focusStory, write } = parts
  /** The pointer that has already led to another chat. */
  let followedAt: number | undefined
  /** It has led to a story that nobody has ordered. */
  let unordered: StoryInboxPointer | undefined

  /** The pointer that this chat shows. */
  function read(): StoryInboxPointer | null {
    const pointer = readStoryInboxPointerFor(scope.chatId())
    if (pointer && !pointer.creationTaskId) focusStory(pointer.storyId)
    return pointer
  }

  /** Whether nobody has pointed to something else meanwhile. */
  const isStillMeant = ({ storyId, createdAt, creationTaskId }: StoryInboxPointer): boolean => {
    const stored = readStoryInboxConversation()
    return stored?.storyId === storyId && stored.createdAt === createdAt && stored.creationTaskId === creationTaskId
  }

  /** What has failed is begun again where it was told. True when that is another chat. */
  function leadTo(chatId: string | undefined, { createdAt }: StoryInboxPointer): boolean {
    if (!chatId || parts.isOpenChat(chatId) || followedAt === createdAt) return false
    followedAt = createdAt
    void parts.openChat(chatId)
    return true
  }

  async function showTask(pointer: StoryInboxPointer, creationTaskId: string, isCurrent: () => boolean): Promise<void> {
    const task = await createStoryInboxApi().readCreationTask(creationTaskId)
    if (!isCurrent() || !isStillMeant(pointer)) return
    if (!task.ok) {
      // A task that is gone would be asked for at every visit.
      if (task.status === 404) clearStoryInboxConversation(pointer)
      return void showToast({ text: '暂时无法读取创作进度，请稍后查看原任务' })
    }
    if (task.data.state === 'failed' && leadTo(task.data.publicChatId, pointer)) return
    const account = getAccountState()
    const accountId = account.getAccountId() ?? ''
    await inbox.store.acceptCreationTask(task.data, { accountId, generation: account.getSessionGeneration() })
    if (!isCurrent()) return
    const title = task.data.title || pointer.title || UNTITLED
    generation.follow({ creationTaskId, storyId: pointer.storyId, chatId: scope.chatId(), title })
    clearStoryInboxConversation(pointer)
    generation.float.show({ staysOpen: true })
  }

  async function showGeneration(pointer: StoryInboxPointer, isCurrent: () => boolean): Promise<void> {
    const { storyId, title } = pointer
    const found = await fetchGenerationBySource('story', storyId)
    if (!isCurrent() || !isStillMeant(pointer)) return
    if (found.kind === 'unknown') return void showToast({ text: '暂时无法读取生成状态，可稍后按原任务查看' })
    clearStoryInboxConversation(pointer)
    const isOrdered = takeStoryOrder(storyId)
    if (found.kind === 'running') {
      generation.follow({ storyId, taskId: found.taskId, chatId: scope.chatId(), title: title || UNTITLED })
      generation.float.show({ staysOpen: true })
      void inbox.store.refresh({ preserveHistory: true })
    } else if (isOrdered) await write(storyId)
    else {
      // A story that nobody has ordered has its contract there, which asks by itself.
      if (found.kind === 'failed') showToast({ text: HAS_FAILED })
      unordered = pointer
      noteRead(parts.project())
    }
  }

  /** What has failed, or was never ordered, is said yes to where it was told. */
  function noteRead(project: Pick<CreationProject, 'storyId' | 'sessionId'> | null): void {
    const stored = readStoryInboxConversation()
    const pointer = stored?.reason === 'generation-failed' ? stored : unordered
    if (!pointer || pointer.storyId !== project?.storyId) return
    unordered = undefined
    clearStoryInboxConversation(pointer)
    leadTo(project.sessionId, pointer)
  }

  return {
    read,
    async resume(): Promise<void> {
      if (!scope.isFollowing()) return
      const isCurrent = scope.capture()
      const pointer = read()
      if (pointer?.reason !== 'generation-progress') return
      const { storyId, creationTaskId, nativeHandoffId, taskId = '', title } = pointer
      if (creationTaskId) await showTask(pointer, creationTaskId, isCurrent)
      else if (nativeHandoffId) {
        generation.followHandoff({ storyId, nativeHandoffId, taskId, title, staysOpen: true })
        clearStoryInboxConversation(pointer)
      } else await showGeneration(pointer, isCurrent)
    },
    noteRead,
  }
}
