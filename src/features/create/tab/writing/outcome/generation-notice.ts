import type { ChatCreationTask } from '../../../chat/history/creation-task'
import { decodeAttempt } from '../../../chat/writing/generation-attempt'
import { creationTaskRestLabel, type TaskProgress } from '../../../stories/generation/creation-task-label'
import type { InboxStory } from '../../../stories/inbox/story-inbox-records'
import { standingOfTask, type FollowedWriting } from '../generation/followed-writing'
import type { InboxView } from '../generation/inbox-view'
import type { StoryGeneration } from '../generation/story-generation'

/** How the writing of a story has ended, as far as anybody knows. */
export interface GenerationOutcome {
  /** Names the writing. */
  readonly key: string
  readonly state: 'done' | 'failed' | 'unknown'
  readonly storyId: string
  readonly title: string
  /** Why it rests without having failed; empty otherwise. */
  readonly activity: string
  /** The finished story, once the inbox lists it. */
  readonly story?: InboxStory
  /** Tells the story's id while the inbox doesn't. */
  readonly creationTaskId?: string
  readonly assetId?: string
}

type ListedStories = Pick<InboxView, 'tasks' | 'stories' | 'snapshot' | 'novelIdOf'>

export function outcomeOfTask(task: ChatCreationTask, inbox: ListedStories): GenerationOutcome | null {
  const { creationTaskId, storyId, revision } = task
  const listed = inbox.tasks.value.find((one) => one.creationTaskId === creationTaskId && one.storyId === storyId)
  const entry = listed?.creationTaskId && listed.revision >= revision ? listed : task
  const hasFailed = standingOfTask(entry) === 'failed'
  // What has failed may have been ordered again. Then the chat still tells of the first task.
  const isMeant = (one: InboxStory): boolean =>
    one.creationTaskId === creationTaskId || (hasFailed && one.storyId === storyId)
  const story = inbox.stories.value.find(isMeant)
  // It may also stand further down than the inbox was read.
  const novelId = hasFailed ? inbox.novelIdOf(storyId) : undefined
  const isCompleted = story || novelId || inbox.snapshot.value?.completedCreationTaskIds.includes(creationTaskId)
  const isWritten = inbox.snapshot.value?.activeTasks.some((one) => one.storyId === storyId)
  if (!isCompleted && (!hasFailed || isWritten)) return null
  return {
    key: creationTaskId,
    creationTaskId,
    state: isCompleted ? 'done' : 'failed',
    storyId,
    story,
    title: story?.title || entry.title || task.title,
    activity: creationTaskRestLabel(entry as TaskProgress),
    assetId: story?.assetId ?? novelId,
  }
}

/** What the followed writing has come to. A creation task that is done is told of by its chat. */
export function outcomeOfFollowed(
  now: FollowedWriting,
  { state, title, handoff, restLabel }: Pick<StoryGeneration, 'state' | 'title' | 'handoff' | 'restLabel'>,
  inbox: InboxView,
): GenerationOutcome | null {
  const { storyId, creationTaskId, nativeHandoffId, taskId } = now
  if (state.value === 'running' || (creationTaskId && state.value === 'done')) return null
  const novelId = nativeHandoffId && decodeAttempt(handoff.value?.attempt)?.novelId
  const isMeant = (one: InboxStory): boolean => one.storyId === storyId && (!nativeHandoffId || one.assetId === novelId)
  const isDone = state.value === 'done'
  const story = isDone ? inbox.stories.value.find(isMeant) : undefined
  return {
    key: creationTaskId ?? nativeHandoffId ?? (taskId || storyId),
    state: state.value,
    storyId,
    story,
    title: story?.title || title.value,
    activity: restLabel.value,
    assetId: isDone ? novelId || inbox.novelIdOf(storyId) : undefined,
  }
}

export const metadataOf = ({ tags, chapterCount }: InboxStory): string =>
  [tags[0], chapterCount > 0 && `${chapterCount} 章`].filter(Boolean).join(' · ')
