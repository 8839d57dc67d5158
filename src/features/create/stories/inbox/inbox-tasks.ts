/*
 * Brings news of single creation tasks into the shared inbox snapshot ahead of the next list read,
 * and resumes tasks that have stopped. An answer is decoded, checked against the session and the
 * known revisions, merged, shown and then cached. Resuming feeds its result through that same path
 * and then starts a refresh without waiting for it. Both operations keep the visit record they
 * began with and compare it by identity after waiting, which is how a change of session is
 * noticed.
 */
import { readUntil } from '@/lib/read-until'
import type { InboxCache } from './inbox-cache'
import { decodeCreationTask } from './inbox-decode'
import type { StoryInboxResult } from './inbox-failure'
import { completedTaskIds } from './inbox-items'
import { EMPTY_INBOX, mergeInboxSnapshots } from './inbox-merge'
import { staleAnswer, type InboxReads } from './inbox-reads'
import type { CreationTask, InboxGeneration, StoryInboxSnapshot } from './story-inbox-records'
import type { InboxSession, InboxStateHolder } from './inbox-state'
import type { StoryInboxApi } from './story-inbox-api'

/** With these a task still leads to its story, or has. */
export const GOES_ON: readonly CreationTask['status'][] = ['queued', 'running', 'retrying', 'completed']

interface TaskParts {
  api: Pick<StoryInboxApi, 'resumeCreationTask' | 'readCreationTask'>
  cache: InboxCache
  refresh: InboxReads['refresh']
}

/** Tasks that the page has news of before the inbox does. */
export function createInboxTasks(inbox: InboxStateHolder, { api, cache, refresh }: TaskParts) {
  /** Takes a task into the list, unless it is of another session or older than what is known. */
  async function acceptCreationTask(answer: unknown, expected: Partial<InboxSession> = {}): Promise<boolean> {
    const visit = inbox.syncSession()
    const { accountId, generation, epoch } = visit
    // An expectation that is absent or null falls back to the current session, so the default `{}`
    // matches whoever is signed in.
    const isExpected =
      (expected.accountId ?? accountId) === accountId && (expected.generation ?? generation) === generation
    const task = decodeCreationTask(answer)
    if (!accountId || !isExpected || !task.ok) return false
    const known = inbox.getState().snapshot ?? EMPTY_INBOX
    if (!isNews(task.data, known)) return false
    // A refresh already under way holds the lower revision, so it now counts as overtaken and
    // can't replace the list with an answer that may lack this task. Old news has returned above
    // and disturbs no refresh.
    visit.revision += 1
    const snapshot = mergeInboxSnapshots(known, withTask(known, task.data))
    inbox.showSnapshot(snapshot)
    await cache.writeSnapshot(accountId, snapshot)
    // False here means that the session or epoch changed during the cache write; the task was
    // shown all the same.
    return inbox.syncSession() === visit && visit.epoch === epoch
  }

  /** The same request id is given again when the same task is tried again. */
  async function resumeCreationTask(
    entry: InboxGeneration,
    requestId: string,
  ): Promise<StoryInboxResult<CreationTask>> {
    const visit = inbox.syncSession()
    if (!visit.accountId) return { ok: false, kind: 'unauthenticated', message: '请先登录' }
    if (!entry.creationTaskId || !entry.canResume) {
      return { ok: false, kind: 'unknown', message: '当前进度暂不能继续，请刷新后查看' }
    }
    const { creationTaskId, revision } = entry
    const isCurrent = (): boolean => inbox.syncSession() === visit
    let result = await api.resumeCreationTask(creationTaskId, revision, requestId)
    // A conflict or a missing sign-in is final. After an unknown failure the task itself is asked
    // whether it goes on.
    if (isCurrent() && !result.ok && result.kind === 'unknown') {
      const goesOn = (read: StoryInboxResult<CreationTask>) => read.ok && GOES_ON.includes(read.data.status)
      const isRefused = !result.outcomeUnknown
      // A plain refusal is settled by the first read, and so is a read that fails; a lost answer
      // lets the reading go on until the task moves.
      const read = await readUntil(
        () => api.readCreationTask(creationTaskId),
        (answer) => isRefused || !answer.ok || goesOn(answer),
      )
      // Otherwise the failure of the resume itself is returned, not what the read said.
      if (goesOn(read)) result = read
    }
    if (!isCurrent()) return staleAnswer('账号已切换')
    if (result.ok) await acceptCreationTask(result.data)
    // Comes after the accept, whose raised revision would overtake a refresh started earlier.
    void refresh()
    return result
  }

  return { acceptCreationTask, resumeCreationTask }
}

/**
 * With revision 3 known, 2 is refused while 3 and 4 are taken. A completed task is no news at any
 * revision, and a known task can't move to another story.
 */
function isNews({ creationTaskId, storyId, revision }: CreationTask, known: StoryInboxSnapshot): boolean {
  if (completedTaskIds(known).includes(creationTaskId)) return false
  const tasks = [...known.activeTasks, ...known.attentionTasks]
  return tasks.every(
    (task) => task.creationTaskId !== creationTaskId || (task.storyId === storyId && task.revision <= revision),
  )
}

/**
 * A completed task is passed on by its id alone, which makes the merge drop its entry. A failed
 * one may stand among the active tasks here, because the merge sorts by state.
 */
const withTask = (known: StoryInboxSnapshot, task: CreationTask): StoryInboxSnapshot =>
  task.status === 'completed'
    ? { ...known, completedCreationTaskIds: [...known.completedCreationTaskIds, task.creationTaskId] }
    : { ...known, activeTasks: [...known.activeTasks, task] }
