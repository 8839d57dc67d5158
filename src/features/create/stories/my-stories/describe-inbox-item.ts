/*
 * Turns an inbox item into the title, badge, status and subtitle of its card. Finished stories
 * take their wording from describeWorkVersionStatus, with the manuscript review laid over it. Work
 * in progress is first reduced to one step, which picks a pair of texts from a table.
 */
import { describeWorkVersionStatus } from '@/lib/work-status'
import { productionSourceVersionIdOf } from '../../works/production-source'
import type { CreationTask, InboxGeneration, InboxStory, StoryInboxItem } from '../inbox/story-inbox-records'

/** What a card says of a story, or of the work on one. */
export interface InboxItemTexts {
  title: string
  /** How a finished story stands with its readers; empty when there is nothing to say. */
  badge: string
  subtitle: string
  status: string
}

export const describeInboxItem = (item: StoryInboxItem): InboxItemTexts =>
  item.kind === 'story' ? describeStory(item) : describeInboxGeneration(item)

function describeStory(story: InboxStory): InboxItemTexts {
  const { confirmationState, manuscriptReview, reviewState = '', chapterCount } = story
  const confirmed = confirmationState === 'confirmed'
  // A release counts as published here whatever reviewState says, and so does a publishedVersionId
  // alone.
  const standing = describeWorkVersionStatus({
    confirmed,
    reviewState,
    chapterCount,
    published: Boolean(story.publishedVersionId || story.releaseId),
    canProduce: productionSourceVersionIdOf(story) !== null,
  })
  // Once the version is confirmed the review is dropped, so the subtitle from standing stays.
  const review = confirmed ? undefined : manuscriptReview
  // The order of the spreads decides: the review comes last and overwrites the subtitle of
  // standing, and an undefined review adds no key.
  return { ...standing, title: story.title || '未命名故事', ...(review && { subtitle: REVIEWS[review] }) }
}

const REVIEWS = {
  partial: '工作稿可阅读，创作终审尚未通过',
  final: '创作终审已通过，可阅读并采用',
} as const

function describeInboxGeneration(item: InboxGeneration): InboxItemTexts {
  if (item.creationTaskId === undefined) {
    return item.state === 'failed'
      ? { title: '故事生成失败', badge: '', subtitle: '可回到创作对话页面重新生成', status: '生成未成功' }
      : { title: '正在生成故事', badge: '', subtitle: '文稿生成后可直接采用', status: '文稿生成中' }
  }
  // The shortage of points is looked at only for action_required. A failed task with the same
  // errorCode keeps the subtitle of its step.
  const step = stepOf(item)
  const [status, subtitle] = STEPS[step]
  return {
    title: item.title || status,
    badge: '',
    status,
    subtitle: step === 'action_required' && lacksPoints(item) ? pointsHint(item) : subtitle,
  }
}

/**
 * Status first, subtitle second. The keys are also the return type of stepOf, so a step without a
 * row here does not compile.
 */
const STEPS = {
  queued: ['等待开始创作', '任务已保存，空出执行位置后开始'],
  cancelling: ['正在停止创作', '正在保存进度并停止后台执行'],
  cancelled: ['创作已取消', '已保存的进度保留，费用按原记录核对'],
  action_required: ['等待处理', '进度已保存，查看待处理事项'],
  failed: ['创作暂时中断', '进度已保存，可查看创作状态'],
  retrying: ['正在自动恢复', '进度已保存，后台正在重试'],
  planning: ['故事规划中', '后台正在整理章节与场景规划'],
  delivering: ['正在整理成稿', '正在整理最终文稿，完成后可阅读'],
  reviewing: ['审稿完善中', '后台正在审稿并整理修改意见'],
  revising: ['正在完善文稿', '后台正在按审稿意见完善文稿'],
  writing: ['文稿创作中', '后台正在创作，完成后可阅读并采用'],
} as const

function stepOf({ status, productStage, activity }: CreationTask): keyof typeof STEPS {
  // Any other status is itself a key of STEPS and hides stage and activity. A completed task goes
  // on to the stage check, so with the delivering stage it still reads as being put together.
  if (status !== 'running' && status !== 'completed') return status
  if (productStage === 'planning') return 'planning'
  // Whatever is neither planning nor creating counts as delivering.
  if (productStage !== 'creating') return 'delivering'
  return activity === 'reviewing' || activity === 'revising' ? activity : 'writing'
}

/**
 * A part of the code is enough: creation_points_required matches through "points", outline_changed
 * does not, and a missing code matches nothing.
 */
const lacksPoints = ({ errorCode = '' }: CreationTask): boolean => /insufficient|points/.test(errorCode)
const pointsHint = ({ canResume }: CreationTask): string =>
  canResume ? '积分不足，补充积分后点击继续' : '积分不足，查看创作进度处理'
