import * as v from 'valibot'
import { ApiClientError } from '@/api/api-client-error'
import { getAccountState } from '@/features/account/account-state'
import { decode } from '@/lib/decode'
import { withQuery } from '@/lib/query'
import { showToast } from '@/platform/messages'
import { requestCreation } from '../../../chat/api/creation-request'
import type { CreationProject } from '../../../project/creation-project'
import { createStoryInboxApi } from '../../../stories/inbox/story-inbox-api'
import {
  clearStoryInboxConversation,
  readStoryInboxConversation,
  readStoryInboxPointerFor,
  type StoryInboxPointer,
} from '../../../stories/inbox/story-inbox-pointer'
import type { InboxView } from '../generation/inbox-view'
import { UNTITLED, type StoryGeneration } from '../generation/story-generation'
import type { WritingScope } from '../writing-scope'

const generationSchema = v.object({ status: v.string(), taskId: v.string() })
type FoundGeneration = v.InferOutput<typeof generationSchema>

/** Null when the story has never been written; nothing when nobody can say. */
async function findGeneration(storyId: string): Promise<FoundGeneration | null | undefined> {
  try {
    const path = withQuery('/novel-generations', { sourceKind: 'story', sourceId: storyId })
    return decode(generationSchema, await requestCreation(path))
  } catch (error) {
    const isMissing = error instanceof ApiClientError && error.serverCode === 'creation_novel_generation_not_found'
    return isMissing ? null : undefined
  }
}

interface PointerParts {
  inbox: InboxView
  generation: StoryGeneration
  focusStory(storyId: string): void
  write(storyId: string): Promise<unknown>
  isOpenChat(chatId: string): boolean
  openChat(chatId: string): Promise<unknown>
}

/** Goes on with a story that another page has sent its teller here for. */
export function createInboxPointer(scope: WritingScope, parts: PointerParts) {
  const { inbox, generation, focusStory, write } = parts
  /** The pointer that has already led to another chat. */
  let followedAt: number | undefined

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
    const found = await findGeneration(storyId)
    if (!isCurrent() || !isStillMeant(pointer)) return
    if (found === undefined) return void showToast({ text: '暂时无法读取生成状态，可稍后按原任务查看' })
    clearStoryInboxConversation(pointer)
    if (found === null) await write(storyId)
    else if (found.status === 'failed') showToast({ text: '本次生成已结束，请在故事对话中重新确认后再试' })
    else {
      generation.follow({ storyId, taskId: found.taskId, chatId: scope.chatId(), title: title || UNTITLED })
      generation.float.show({ staysOpen: true })
      void inbox.store.refresh({ preserveHistory: true })
    }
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
    /** The story has been read that had failed. */
    noteRead({ storyId, sessionId }: Pick<CreationProject, 'storyId' | 'sessionId'>): void {
      const pointer = readStoryInboxConversation()
      if (pointer?.reason !== 'generation-failed' || pointer.storyId !== storyId) return
      clearStoryInboxConversation(pointer)
      leadTo(sessionId, pointer)
    },
  }
}
