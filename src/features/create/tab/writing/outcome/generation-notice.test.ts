/*
 * Pins how the outcome of a failed creation task is decided while the inbox lists neither the task
 * nor its story: the answer then hangs on whether novelIdOf knows a novel for the story id.
 */
import { computed } from 'vue'
import { expect, it } from 'vitest'
import type { ChatCreationTask } from '../../../chat/history/creation-task'
import { outcomeOfTask } from './generation-notice'

it('says that a story is written which failed at first, also once newer ones fill the inbox', () => {
  const task: ChatCreationTask = {
    creationTaskId: 'first-try',
    storyId: 's1',
    startRequestId: 'r1',
    publicChatId: 'c1',
    createdAt: '2026-01-01T12:00:00.000Z',
    updatedAt: '2026-01-01T12:00:00.000Z',
    revision: 3,
    stage: 'creating',
    status: 'failed',
    activity: 'writing',
    foregroundStatus: 'ready',
    title: '红伞',
  }
  const list = { tasks: computed(() => []), stories: computed(() => []), snapshot: computed(() => null) }
  const tell = (novelId?: string) => outcomeOfTask(task, { ...list, novelIdOf: () => novelId })
  expect(tell()).toMatchObject({ state: 'failed' })
  // A known novel outranks the task's own failed status. The title still comes from the task, as
  // no listed story offers one.
  expect(tell('novel-1')).toMatchObject({ state: 'done', assetId: 'novel-1', title: '红伞' })
})
