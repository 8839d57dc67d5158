import { firstOfEach } from '@/lib/first-of-each'
import { completedTaskIds, inboxItemKey, isGeneration, isStory, outdatedGenerations } from './inbox-items'
import type { InboxGeneration, StoryInboxItem, StoryInboxSnapshot } from './story-inbox-records'

export const EMPTY_INBOX: StoryInboxSnapshot = {
  items: [],
  activeTasks: [],
  attentionTasks: [],
  completedCreationTaskIds: [],
  nextCursor: null,
  completionCursor: null,
}

const tasksOf = ({ activeTasks, attentionTasks }: StoryInboxSnapshot): InboxGeneration[] => [
  ...activeTasks,
  ...attentionTasks,
]
const generationsOf = (snapshot: StoryInboxSnapshot): InboxGeneration[] => [
  ...tasksOf(snapshot),
  ...snapshot.items.filter(isGeneration),
]

/**
 * What is known after a newer answer. A creation task that it doesn't name stays until it is completed, since it may have
 * begun only after the server looked.
 */
export function mergeInboxSnapshots(
  base: StoryInboxSnapshot,
  newer: StoryInboxSnapshot,
  items: readonly StoryInboxItem[] = newer.items,
): StoryInboxSnapshot {
  const completedCreationTaskIds = [...new Set([...completedTaskIds(base), ...completedTaskIds(newer)])]
  const isOutdated = outdatedGenerations(completedCreationTaskIds, [...generationsOf(base), ...generationsOf(newer)])
  const tasks = latestTasks([...tasksOf(base).filter(({ creationTaskId }) => creationTaskId), ...tasksOf(newer)])
  const current = tasks.filter((task) => !isOutdated(task))
  return {
    ...newer,
    items: firstOfEach(
      items.filter((item) => isStory(item) || !isOutdated(item)),
      inboxItemKey,
    ),
    activeTasks: current.filter(({ state }) => state !== 'failed'),
    attentionTasks: current.filter(({ state }) => state === 'failed'),
    completedCreationTaskIds,
  }
}

const revisionOf = (task: InboxGeneration | undefined): number => (task?.creationTaskId ? task.revision : 0)

/** In the order in which they were first named. An older revision comes too late. */
function latestTasks(tasks: readonly InboxGeneration[]): InboxGeneration[] {
  const latest = new Map<string, InboxGeneration>()
  for (const task of tasks) {
    const key = inboxItemKey(task)
    if (revisionOf(task) >= revisionOf(latest.get(key))) latest.set(key, task)
  }
  return [...latest.values()]
}

/** Keeps the pages that were read after the first one, of which only the first was asked for again. */
export function mergeKeepingHistory(base: StoryInboxSnapshot, fresh: StoryInboxSnapshot): StoryInboxSnapshot {
  const freshKeys = new Set(fresh.items.map(inboxItemKey))
  const freshStories = new Set(fresh.items.filter(isStory).map(inboxItemKey))
  const kept = base.items.filter((item) => !(isStory(item) ? freshStories : freshKeys).has(inboxItemKey(item)))
  const isConnected = base.items.some((item) => freshKeys.has(inboxItemKey(item)))
  const nextCursor = (!isConnected && fresh.nextCursor) || base.nextCursor
  return { ...mergeInboxSnapshots(base, fresh, [...fresh.items, ...kept]), nextCursor }
}
