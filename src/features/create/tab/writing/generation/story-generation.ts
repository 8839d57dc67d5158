/*
 * Joins the writing that is followed, the window that shows it and the state of the folder. Work
 * comes in on two ways: `followHandoff` for a story begun from an offer, and `hearTask` for one
 * the chat tells of. Either replaces what is followed only when it is new, through `follow`, and
 * opens the window if the story is on its way; otherwise the news is passed on to the writing
 * already followed.
 */
import { computed } from 'vue'
import { getAccountState } from '@/features/account/account-state'
import { restoreLoginIdentity } from '@/features/account/session-guard'
import type { CreationTaskContext } from '../../../chat/conversation/conversation-types'
import type { ChatCreationTask } from '../../../chat/history/creation-task'
import type { NativeHandoff } from '../../../chat/support/writing-contract-calls'
import type { ConversationRoom } from '../../conversation/conversation-room'
import type { WritingScope } from '../writing-scope'
import { createFollowedWriting, NO_TITLE, type FollowedWriting, type StartedWriting } from './followed-writing'
import { createGenerationFloat } from './generation-float'
import { standingOfHandoff } from './handoff-watch'
import type { InboxView } from './inbox-view'
import { isFirstLaunch } from './launch-record'

interface GenerationParts {
  inbox: InboxView
  /** The best title that is known of a story; empty when there is none. */
  titleOf(storyId: string, requested?: string): string
}

export const UNTITLED = '当前故事'
const LAUNCHED: readonly string[] = ['queued', 'running', 'retrying']

export type StoryGeneration = ReturnType<typeof createStoryGeneration>

/** Follows a story that is written in the background, and shows that it is on its way. */
export function createStoryGeneration(scope: WritingScope, room: ConversationRoom, parts: GenerationParts) {
  const { conversation } = room
  const { inbox, titleOf } = parts
  const following = createFollowedWriting(scope, inbox)
  const { followed, state, restLabel } = following
  const float = createGenerationFloat(
    () => state.value,
    () => restLabel.value,
  )

  function follow(next: FollowedWriting, known?: NativeHandoff | null): void {
    // Hidden first, because a timer still waiting from the earlier story would otherwise go off on
    // the new one and could announce it as done.
    float.hide()
    following.follow(next, known)
  }

  function followHandoff({ storyId, nativeHandoffId, taskId, handoff, title, staysOpen }: StartedWriting): void {
    if (!scope.isFollowing()) return
    if (following.isFollowing(nativeHandoffId, storyId)) {
      // The window opens again only if both the known state and the news say running. Without
      // `staysOpen` it must also be hidden, so repeated news doesn't restart its time.
      const isRunning = state.value === 'running' && (!handoff || standingOfHandoff(handoff) === 'running')
      if (isRunning && (staysOpen || float.isHidden.value)) float.show({ staysOpen })
      if (handoff) following.hearHandoff(handoff)
      return
    }
    const shownTitle = titleOf(storyId, title) || UNTITLED
    follow({ storyId, nativeHandoffId, taskId, chatId: scope.chatId(), title: shownTitle }, handoff)
    // Read after `follow`, since a hand-off given along may already have ended, and then no window
    // opens.
    if (state.value === 'running') float.show({ staysOpen })
  }

  /** The chat has told of the work on a story. */
  function hearTask(task: ChatCreationTask, { chatId, live }: CreationTaskContext): void {
    const accountId = getAccountState().getAccountId() ?? ''
    if (!restoreLoginIdentity() || accountId !== scope.ownerId() || !scope.isFollowing()) return
    const generation = getAccountState().getSessionGeneration()
    // The inbox gets every task that passes the checks above, also one that isn't followed here.
    void inbox.store.acceptCreationTask(task, { accountId, generation })
    const { creationTaskId, storyId, title, status } = task
    // `isFirstLaunch` remembers the task when asked, so it must stand behind `live`: replayed
    // history would otherwise use up the launch. A live task told as 'queued' launches; told again
    // as 'running' with the same ids, it is only news.
    const isLaunch = live && isFirstLaunch(accountId, task) && LAUNCHED.includes(status)
    // A task met again on reading the chat is followed without opening the window, and only if it
    // is the conversation's current one and not followed yet.
    const isFound =
      !live &&
      chatId === scope.chatId() &&
      conversation.creationTask.value?.creationTaskId === creationTaskId &&
      followed.value?.creationTaskId !== creationTaskId
    if (!isLaunch && !isFound) return following.hearTask(task)
    follow({ storyId, creationTaskId, chatId: scope.chatId(), title: title || NO_TITLE, task, isLaunch })
    if (isLaunch) float.show()
  }

  // The inbox may list a story a moment late, so a followed hand-off that is running counts too.
  const isWriting = computed(
    () =>
      (inbox.snapshot.value?.activeTasks.length ?? 0) > 0 ||
      (followed.value?.nativeHandoffId !== undefined && state.value === 'running'),
  )
  const isShown = computed(() => float.isOpen.value || float.isFlying.value)
  // The open or flying window outranks the folder, and unread news outranks writing. With both
  // unread news and a running story this gives 'complete', while `isFolderGenerating` is still
  // true.
  const folderState = computed(() => {
    if (isShown.value) return 'idle'
    if (inbox.isUnread.value) return 'complete'
    return isWriting.value ? 'generating' : 'idle'
  })

  return {
    followed,
    state,
    restLabel,
    title: following.title,
    handoff: following.handoff,
    activityLabel: following.activityLabel,
    float,
    follow,
    followHandoff,
    hearTask,
    folderState,
    isFolderGenerating: computed(() => !isShown.value && isWriting.value),
    /** How far the writing of an offer is; nothing when it isn't the one that is followed. */
    standingOf: (storyId: string, nativeHandoffId: string) =>
      following.isFollowing(nativeHandoffId, storyId) ? state.value : undefined,
    /** A story whose writing failed can be said yes to again. */
    makeWay(storyId: string, nativeHandoffId: string): void {
      // Only a failed try of the same story under another hand-off is forgotten. A running one
      // keeps its place, as does a task without a hand-off.
      const now = followed.value
      const isOther = now?.nativeHandoffId !== undefined && now.nativeHandoffId !== nativeHandoffId
      if (now?.storyId === storyId && isOther && state.value === 'failed') forget()
    },
    /** The page is covered: the window goes, and the writing is followed again at the next visit. */
    rest: float.hide,
    forget,
  }

  function forget(): void {
    float.hide()
    following.forget()
  }
}
