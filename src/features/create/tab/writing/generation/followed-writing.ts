/*
 * Holds the one writing that the page follows and derives its state, title and labels from
 * whichever source knows about it. A creation task is looked up in the inbox, with what the chat
 * told as a fallback; a handoff is left to the handoff watch; a plain story is judged by the inbox
 * alone. Following another writing replaces the record as a whole, and news from the chat is
 * merged into it only if it belongs to the same creation task.
 */
import { computed, shallowRef } from 'vue'
import type { ChatCreationTask } from '../../../chat/history/creation-task'
import type { NativeHandoff } from '../../../chat/support/writing-contract-calls'
import {
  creationTaskRestLabel,
  creationTaskStatusLabel,
  type TaskProgress,
} from '../../../stories/generation/creation-task-label'
import type { GenerationState } from '../../../stories/generation/generation-notice-texts'
import type { InboxGeneration } from '../../../stories/inbox/story-inbox-records'
import type { WritingScope } from '../writing-scope'
import { createHandoffWatch } from './handoff-watch'
import type { InboxView } from './inbox-view'

/** A story that is being written from an offer. */
export interface StartedWriting {
  storyId: string
  nativeHandoffId: string
  taskId: string
  handoff?: NativeHandoff | null
  title?: string
  /** Its window stays until somebody closes it. */
  staysOpen?: boolean
}
export type FollowWriting = (started: StartedWriting) => void

/** The writing that the page follows. One of its ids tells where the news come from; the first that is there counts. */
export interface FollowedWriting {
  readonly storyId: string
  readonly chatId: string
  readonly title: string
  readonly creationTaskId?: string
  readonly nativeHandoffId?: string
  /**
   * Selects no source by itself: it only narrows the inbox lookup of a plain story to this task.
   */
  readonly taskId?: string
  /** What the chat has told of the creation task. */
  readonly task?: ChatCreationTask
  /** It has only just begun. */
  readonly isLaunch?: boolean
}

export const NO_TITLE = '书名待定'

const HALTED = ['failed', 'action_required', 'cancelled']

/**
 * A task that was cancelled or waits for somebody counts as failed too; a missing status counts as
 * running.
 */
export function standingOfTask({ status }: Pick<TaskProgress, 'status'>): GenerationState {
  if (status === 'completed') return 'done'
  return HALTED.includes(status ?? '') ? 'failed' : 'running'
}

export function createFollowedWriting(scope: WritingScope, inbox: InboxView) {
  const followed = shallowRef<FollowedWriting | null>(null)
  const handoffs = createHandoffWatch(scope)

  const task = computed<InboxGeneration | ChatCreationTask | undefined>(() => {
    const { creationTaskId, task: told } = followed.value ?? {}
    return creationTaskId ? (inbox.tasks.value.find((one) => one.creationTaskId === creationTaskId) ?? told) : undefined
  })

  // Completion is checked first, so a task that is still listed with an older status is done all
  // the same. Unknown means that neither the inbox nor the chat has told of the task.
  function standingOfCreation(creationTaskId: string): GenerationState {
    const isCompleted = inbox.snapshot.value?.completedCreationTaskIds.includes(creationTaskId)
    if (isCompleted || inbox.stories.value.some((story) => story.creationTaskId === creationTaskId)) return 'done'
    return task.value ? standingOfTask(task.value as TaskProgress) : 'unknown'
  }
  // A story that isn't listed counts as running until the inbox has a novel for it, so a gap
  // between the two doesn't look like a failure.
  function standingOfPlain({ storyId, taskId }: FollowedWriting): GenerationState {
    const listed = inbox.tasks.value.find((one) => one.storyId === storyId && (!taskId || one.taskId === taskId))
    if (listed) return listed.state === 'failed' ? 'failed' : 'running'
    return inbox.novelIdOf(storyId) ? 'done' : 'running'
  }

  const state = computed<GenerationState>(() => {
    const now = followed.value
    if (!now) return 'running'
    if (now.creationTaskId) return standingOfCreation(now.creationTaskId)
    return now.nativeHandoffId ? handoffs.state.value : standingOfPlain(now)
  })

  const title = computed(() => {
    const { title: known = '', task: told } = followed.value ?? {}
    const listed = task.value
    if (!listed) return known
    // The chat wins only with a higher revision: told 5 against listed 4 takes the chat's title, 5
    // against 5 the listed one.
    const isNewer = told && 'revision' in listed && told.revision > Number(listed.revision)
    return (isNewer ? told.title : 'title' in listed && listed.title) || NO_TITLE
  })

  return {
    followed: computed(() => followed.value),
    state,
    title,
    handoff: handoffs.handoff,
    hearHandoff: handoffs.hear,
    activityLabel: computed(() => (task.value ? creationTaskStatusLabel(task.value as TaskProgress) : '')),
    /** Why it rests without having failed; empty otherwise. */
    restLabel: computed(() => (task.value ? creationTaskRestLabel(task.value as TaskProgress) : '')),
    isFollowing: (nativeHandoffId: string, storyId: string): boolean =>
      followed.value?.nativeHandoffId === nativeHandoffId && followed.value.storyId === storyId,
    /** Takes the place of the writing that was followed before. */
    follow(next: FollowedWriting, known?: NativeHandoff | null): void {
      // Comes first, and also when the next writing has no handoff, so that the watch doesn't stay
      // with the previous one.
      handoffs.forget()
      followed.value = next
      const { storyId, nativeHandoffId } = next
      if (nativeHandoffId) handoffs.follow({ storyId, nativeHandoffId }, known)
    },
    hearTask(told: ChatCreationTask): void {
      const now = followed.value
      // With revision 7 held, a told 6 is dropped and another 7 is taken. The record is replaced,
      // not changed in place, because a shallowRef notices only a new value.
      const isNews = now?.creationTaskId === told.creationTaskId && told.revision >= (now.task?.revision ?? 0)
      if (isNews) followed.value = { ...now, task: told }
    },
    forget(): void {
      handoffs.forget()
      followed.value = null
    },
  }
}
