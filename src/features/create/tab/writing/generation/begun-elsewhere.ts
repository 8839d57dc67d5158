import { watch, type WatchSource } from 'vue'
import type { CreateChatConversation } from '../../../chat/conversation/conversation-types'
import type { InboxGeneration } from '../../../stories/inbox/story-inbox-records'

type OpenChat = Pick<CreateChatConversation, 'currentChatId' | 'creationTask' | 'refreshLatest'>

/**
 * Another phone may have begun the story of the open chat, so that the talk goes on in the next one. The inbox tells of it
 * first, and is read anyway. Then the chat is read once, and leads there by itself.
 */
export function hearOfBegunStories(conversation: OpenChat, tasks: WatchSource<readonly InboxGeneration[]>): void {
  /** What the chat has told of already. */
  let heard = ''

  watch(tasks, async (listed) => {
    const task = listed.find(
      (one) => one.creationTaskId !== undefined && one.publicChatId === conversation.currentChatId.value,
    )
    if (!task?.creationTaskId || task.foregroundStatus !== 'ready' || conversation.creationTask.value) return
    const news = JSON.stringify([task.creationTaskId, task.revision])
    // A read that gets lost is followed by the next one with the inbox's next news.
    if (news !== heard && (await conversation.refreshLatest())) heard = news
  })
}
