/*
 * Pins the texts that describeInboxItem gives for tasks at work, for tasks without a
 * creationTaskId and for finished stories. The rows are changes laid over the support records, so
 * a row names only what matters for its case.
 */
import { expect, it } from 'vitest'
import { storyOf, taskOf } from '../../../../../tests/support/story-inbox'
import type { CreationTask, InboxGeneration, InboxStory } from '../inbox/story-inbox-records'
import { describeInboxItem } from './describe-inbox-item'

const lacksPoints = { status: 'action_required', errorCode: 'creation_points_required' } as const

// Order matters in these rows. The planning stage wins over the reviewing activity, and the points
// texts depend on canResume. The row without changes ends at the writing step, which stepOf takes
// when nothing else fits.
it.each<[Partial<CreationTask>, status: string, subtitle: string]>([
  [{ status: 'queued', productStage: 'planning' }, '等待开始创作', '任务已保存，空出执行位置后开始'],
  [{ ...lacksPoints, canResume: true }, '等待处理', '积分不足，补充积分后点击继续'],
  [lacksPoints, '等待处理', '积分不足，查看创作进度处理'],
  [{ status: 'action_required', errorCode: 'outline_changed' }, '等待处理', '进度已保存，查看待处理事项'],
  [{ productStage: 'planning', activity: 'reviewing' }, '故事规划中', '后台正在整理章节与场景规划'],
  [{ productStage: 'delivering' }, '正在整理成稿', '正在整理最终文稿，完成后可阅读'],
  [{ activity: 'revising' }, '正在完善文稿', '后台正在按审稿意见完善文稿'],
  [{}, '文稿创作中', '后台正在创作，完成后可阅读并采用'],
])('tells how the work on a story gets along: %j', (changes, status, subtitle) => {
  // Without a title of its own a task is called by its status; the next line checks that a real
  // title replaces it.
  expect(describeInboxItem(taskOf('t1', changes))).toEqual({ title: status, badge: '', status, subtitle })
  expect(describeInboxItem(taskOf('t1', { ...changes, title: '外婆的红伞' })).title).toBe('外婆的红伞')
})

it('tells of a story that was begun before there were creation tasks', () => {
  // Only an undefined creationTaskId leads to the older texts, so the key is taken out here.
  const { creationTaskId: _task, ...plain } = { ...taskOf('t1'), taskId: 'old' }
  const texts = (state: 'failed' | 'generating') => describeInboxItem({ ...plain, state } as InboxGeneration)
  expect(texts('generating').title).toBe('正在生成故事')
  expect(texts('failed')).toMatchObject({ title: '故事生成失败', status: '生成未成功' })
})

const confirmed = { confirmationState: 'confirmed', versionId: 'v1' } as const

// The review of the manuscript shows only before confirmation: partial replaces the subtitle in
// the second row, while final changes nothing in the confirmed third row.
it.each<[Partial<InboxStory>, badge: string, status: string, subtitle: string]>([
  [{ title: '' }, '待确认', '版本待确认', '版本确认后可一键生成宣发视频'],
  [{ manuscriptReview: 'partial' }, '待确认', '版本待确认', '工作稿可阅读，创作终审尚未通过'],
  [{ ...confirmed, manuscriptReview: 'final' }, '未发布', '版本已确认', '完善故事信息后提交审核并发布'],
  [{ ...confirmed, releaseId: 'r', reviewState: 'published' }, '已发布', '版本已确认', '全7章 · 可一键生成短片'],
  [
    { ...confirmed, releaseId: 'r', reviewState: 'published', productionVersionId: null },
    '已发布',
    '版本已确认',
    '全7章',
  ],
])('tells how a finished story stands: %j', (changes, badge, status, subtitle) => {
  const title = changes.title === '' ? '未命名故事' : '外婆的红伞'
  expect(describeInboxItem(storyOf('a1', changes))).toEqual({ title, badge, status, subtitle })
})
