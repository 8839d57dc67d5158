/*
 * Checks the rules for decoding inbox answers and for listing and merging snapshots. The functions
 * are called directly on records from the support helpers, with no server, session or state holder
 * involved. The first half covers what the decoders accept, repair or refuse; the second covers
 * which entry survives when several tell of the same story, and which cursor is kept. The expected
 * keys follow `inboxItemKey`, so a change to its format shows up here.
 */
import { expect, it } from 'vitest'
import { failed, inboxOf, storyOf, taskOf } from '../../../../../tests/support/story-inbox'
import { decodeCreationTask, decodeInboxPage, decodeStoryConfirmation } from './inbox-decode'
import { inboxFailureKeys, inboxItemKey, visibleInboxItems } from './inbox-items'
import { mergeInboxSnapshots, mergeKeepingHistory } from './inbox-merge'
import type { InboxGeneration, StoryInboxSnapshot } from './story-inbox-records'

/** Begun before there were creation tasks. */
const old: InboxGeneration = {
  kind: 'generation',
  taskId: 'old',
  storyId: 's1',
  assetId: null,
  state: 'generating',
  stage: 'generating',
  createdAt: '',
  updatedAt: '',
}

it('reads a page with every kind of entry', () => {
  const page = inboxOf({
    items: [storyOf('a1', { tags: [' 亲情'] }), old],
    activeTasks: [taskOf('t1')],
    attentionTasks: [taskOf('t2', failed)],
    completionCursor: 'c1',
  })
  // The page may stand under `data` or, as in the next test, by itself. ' t0 ' is trimmed and then
  // repeats 't0', so one id remains, while the space in the tag ' 亲情' survives.
  const answer = { data: { ...page, completedCreationTaskIds: ['t0', ' t0 '] } }
  expect(decodeInboxPage(answer)).toEqual({ ok: true, data: { ...page, completedCreationTaskIds: ['t0'] } })
})

it('reads how far a task is where its step has the older name', () => {
  // Without `productStage` the step is taken from `stage`, which then reads 'generating' in the
  // result.
  const { productStage: _step, ...told } = taskOf('t1')
  const page = decodeInboxPage({ ...inboxOf(), activeTasks: [{ ...told, stage: 'planning' }] })
  expect(page).toMatchObject({ ok: true, data: { activeTasks: [{ productStage: 'planning', stage: 'generating' }] } })
})

// One bad entry refuses the whole page instead of being skipped. Revision 0 must be refused
// because the merge uses 0 for a task that it has no revision of. The record `old` is valid by
// itself, but a `creationTaskId` obliges it to carry a creation task's progress as well.
it.each<[what: string, changes: object, message: string]>([
  ['no active tasks', { activeTasks: undefined }, '故事列表数据无效'],
  ['a story without its revision', { items: [{ ...storyOf('a1'), metadataRevision: -1 }] }, '故事列表条目无效'],
  ['a task at revision 0', { items: [taskOf('t1', { revision: 0 })] }, '故事列表条目无效'],
  ['a task whose progress is unreadable', { items: [{ ...old, creationTaskId: 't1' }] }, '故事列表条目无效'],
  ['an active task that has failed', { activeTasks: [taskOf('t1', failed)] }, '活跃任务条目无效'],
  ['no list of failed tasks', { attentionTasks: {} }, '待处理任务数据无效'],
  ['a failed task that goes on', { attentionTasks: [taskOf('t1')] }, '待处理任务条目无效'],
  ['a blank completed task', { completedCreationTaskIds: ['t1', ' '] }, '已完成任务数据无效'],
])('refuses a page with %s', (_what, changes, message) => {
  expect(decodeInboxPage({ ...inboxOf(), ...changes })).toMatchObject({ ok: false, code: 'decode', message })
})

const completed = { status: 'completed', productStage: 'completed', canPreview: true, assetId: 'a1' } as const

// A completed task that can't be previewed is shown as still delivering and without its asset, so
// nobody is led to a story that won't open. A cancelled one counts as failed and loses its asset,
// too.
it.each([
  [completed, { ...completed, state: 'generating' }],
  [
    { ...completed, canPreview: false },
    { status: 'retrying', productStage: 'delivering', assetId: null, state: 'generating' },
  ],
  [{ status: 'cancelled', assetId: 'a1' } as const, { status: 'cancelled', assetId: null, state: 'failed' }],
])('takes a task with %j for %j', (changes, shown) => {
  const first = decodeCreationTask(taskOf('t1', changes))
  expect(first).toMatchObject({ ok: true, data: shown })
  // Decoding a decoded task must change nothing, because `acceptCreationTask` decodes whatever it
  // is given, including results that are already typed tasks.
  expect(first.ok && decodeCreationTask(first.data)).toEqual(first)
})

it('takes no answer about another story', () => {
  const answer = { assetId: 'a2', state: 'confirmed' }
  // The same answer fails twice for different reasons: the asset is compared first, and once it
  // matches, a bare 'confirmed' without the other fields is still refused.
  expect(decodeStoryConfirmation(answer, ' a1')).toMatchObject({ code: 'asset_mismatch' })
  expect(decodeStoryConfirmation(answer, 'a2')).toMatchObject({ code: 'decode', message: '确认状态无效' })
})

const keysOf = ({ activeTasks, items }: StoryInboxSnapshot): string[] => [...activeTasks, ...items].map(inboxItemKey)

it('shows one entry for each story, its newest', () => {
  const task = taskOf('t1', { taskId: 'old' })
  // `old` goes because the task names it as its `taskId`. The second 't1' shares the key
  // 'creation:t1' with the first, and active tasks are listed ahead of items.
  const shown = visibleInboxItems(inboxOf({ activeTasks: [task], items: [old, taskOf('t1'), storyOf('a1')] }))
  expect(shown).toEqual([task, storyOf('a1')])
  const story = storyOf('a2', { creationTaskId: 't1' })
  // A story that names 't1' marks that task as completed, so the story alone is left.
  expect(visibleInboxItems(inboxOf({ activeTasks: [task], items: [story] }))).toEqual([story])
  const attentionTasks = [taskOf('t2', { ...failed, revision: 4 }), taskOf('t0', failed)]
  // 't0' is completed, so its failure is no longer told. The revision ends the key: failing again
  // at revision 5 would give 'creation:t2:5', which no read mark holds yet.
  expect(inboxFailureKeys(inboxOf({ attentionTasks, completedCreationTaskIds: ['t0'] }))).toEqual(['creation:t2:4'])
})

it('keeps a task that has just begun until it is completed, and takes no older news of it', () => {
  const begun = inboxOf({ activeTasks: [taskOf('t1', { revision: 3 })] })
  expect(mergeInboxSnapshots(begun, inboxOf())).toEqual(begun)
  // The failed task comes with a revision below 3, so it is too late and the running one stays.
  expect(mergeInboxSnapshots(begun, inboxOf({ attentionTasks: [taskOf('t1', failed)] }))).toEqual(begun)
  const after = mergeInboxSnapshots(begun, inboxOf({ items: [storyOf('a1', { creationTaskId: 't1' })] }))
  // The key is the same as before, but it now belongs to the story, which takes it over from its
  // task.
  expect(keysOf(after)).toEqual(['creation:t1'])
  expect(after.completedCreationTaskIds).toEqual(['t1'])
})

it('keeps the later pages when only the first is read again', () => {
  const base = inboxOf({ items: ['a3', 'a2', 'a1'].map((id) => storyOf(id)), nextCursor: 'page 3' })
  const first = inboxOf({ items: [storyOf('a4'), storyOf('a3', { title: '新' })], nextCursor: 'page 2' })
  const merged = mergeKeepingHistory(base, first)
  expect(keysOf(merged)).toEqual(['story:a4', 'story:a3', 'story:a2', 'story:a1'])
  expect(merged.items[1]).toMatchObject({ title: '新' })
  // Both lists hold 'a3', so they connect, and reading goes on below 'a1', where the old list
  // ended.
  expect(merged.nextCursor).toBe('page 3')
  const unconnected = inboxOf({ items: [storyOf('a9')], nextCursor: 'page 2' })
  // 'a9' is in neither list's overlap, so stories may be missing between the two. Reading has to
  // go on from the fresh page to close that gap.
  expect(mergeKeepingHistory(base, unconnected).nextCursor).toBe('page 2')
})
