import { firstOfEach } from '@/lib/first-of-each'
import type { InboxGeneration, StoryInboxItem, StoryInboxSnapshot } from './story-inbox-records'

export const isStory = (item: StoryInboxItem) => item.kind === 'story'
export const isGeneration = (item: StoryInboxItem) => item.kind === 'generation'

/** One story keeps its key from its first task to its last version. */
export function inboxItemKey(item: StoryInboxItem): string {
  if (item.creationTaskId) return `creation:${item.creationTaskId}`
  return item.kind === 'story' ? `story:${item.assetId}` : `generation:${item.taskId}`
}

/** Tasks that have ended in a story. */
export const completedTaskIds = ({ completedCreationTaskIds, items }: StoryInboxSnapshot): string[] => [
  ...completedCreationTaskIds,
  ...items.filter(isStory).flatMap(({ creationTaskId }) => creationTaskId ?? []),
]

/**
 * Whether a generation has nothing more to tell: its story is there, or it is listed again, by its old task, beside the
 * creation task that goes on with it.
 */
export function outdatedGenerations(completedIds: readonly string[], generations: readonly InboxGeneration[]) {
  const completed = new Set(completedIds)
  const replaced = new Set(generations.flatMap(({ creationTaskId, taskId }) => (creationTaskId && taskId) || []))
  return (item: InboxGeneration): boolean =>
    item.creationTaskId === undefined ? replaced.has(item.taskId) : completed.has(item.creationTaskId)
}

/** What a page lists: work that goes on, work that waits for somebody, and then the stories. */
export function visibleInboxItems(snapshot: StoryInboxSnapshot): StoryInboxItem[] {
  const candidates = [...snapshot.activeTasks, ...snapshot.attentionTasks, ...snapshot.items]
  const isOutdated = outdatedGenerations(completedTaskIds(snapshot), candidates.filter(isGeneration))
  return firstOfEach(
    candidates.filter((item) => isStory(item) || !isOutdated(item)),
    inboxItemKey,
  )
}

/** A task that fails again is news again. */
export const inboxFailureKeys = (snapshot: StoryInboxSnapshot): string[] =>
  visibleInboxItems(snapshot)
    .filter(isGeneration)
    .filter(({ state }) => state === 'failed')
    .map((item) => `${inboxItemKey(item)}:${item.creationTaskId ? item.revision : item.updatedAt}`)
