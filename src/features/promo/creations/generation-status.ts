/*
 * Turns the stage of a production and its progress record into what a creator is told: heading,
 * badge, percentage, status sentence and whether a check is offered. The functions are pure and
 * share no state, so they can be called in any order. Where stage and progress both have something
 * to say, the order of the checks decides which one wins. The status sentence goes from the
 * stage's own text, through anything halted, down to the ordinary course of work.
 */
import { isOneOf } from '@/lib/text-values'
import type { PromoGenerationProgress } from '../workbench/records/generation-progress'
import type { PromoStage } from './production-row'

export interface GenerationFacts {
  progress?: PromoGenerationProgress
  stage?: PromoStage
  /** Whether it is told over a list, and not by the wizard. */
  inline?: boolean
  /**
   * In the status text this matters only while there is no progress record.
   */
  started?: boolean
  checking?: boolean
}

const isGenerationSettled = (stage: PromoStage | undefined): boolean =>
  isOneOf(stage, 'assets_ready', 'delivered', 'ending', 'stopped', 'failed')

/** The server gets on with it, and nobody has to do anything. */
export const isGenerationAtWork = ({ stage, progress }: GenerationFacts): boolean =>
  !isGenerationSettled(stage) && !isOneOf(stage, 'unknown', 'blocked') && progress?.state !== 'blocked'

export function generationHeading({ stage, progress, inline }: GenerationFacts): string {
  // Delivered also counts as settled, so it is answered before the settled check further down,
  // which would give the neutral heading.
  if (stage === 'delivered') return '宣发视频已生成'
  const isCut = isOneOf(stage, 'editing', 'preparing_package', 'postproduction', 'delivering')
  // An editorial stage in the progress wins even over a settled stage such as 'failed', because
  // this check comes first.
  if (isCut || progress?.editorial_stage) return '宣发视频后期制作'
  if (stage === 'unknown' || isGenerationSettled(stage)) return '宣发视频制作进度'
  return inline ? '正在生成宣发视频' : '宣发视频制作任务'
}

export const generationBadge = ({ stage, inline }: GenerationFacts): string =>
  inline && !isGenerationSettled(stage) && !isOneOf(stage, 'unknown', 'blocked') ? 'AI正在制作' : 'AI视频制作'

/** Of all clips and the poster. Once the cut has begun, nobody can say. */
export function generationPercent({ inline, progress }: GenerationFacts): number | null {
  // Null means that there is no figure to show. It differs from 0, which is a real answer while
  // nothing is completed.
  if (!inline || !progress || progress.editorial_stage || progress.state === 'completed') return null
  const { videos, posters } = progress
  // Rounding down keeps 100 back until the last unit is done: 6 of 7 units give floor(600 / 7) =
  // 85.
  return Math.floor((100 * (videos.completed + posters.completed)) / (videos.total + posters.total))
}

export const canCheckGeneration = ({ stage, progress }: GenerationFacts): boolean =>
  !isGenerationSettled(stage) && (!progress || progress.state === 'blocked' || progress.state === 'checking')

/**
 * Stages left out here have no sentence of their own, and generationStatusText goes on to the
 * progress for them.
 */
const STAGE_TEXTS: Partial<Record<PromoStage, string>> = {
  delivered: '成片已生成，可以回到列表查看。',
  delivering: '成片正在处理，处理完成后可发布。',
  assets_ready: '素材已确认，可以继续创作。',
  ending: '正在结束制作。',
  stopped: '制作已结束。',
  failed: '宣发视频生成失败，已有素材已保留。',
}

const POSTER_TEXTS: Partial<Record<string, string>> = {
  running: '海报正在处理。',
  checking: '海报结果待核对。',
  blocked: '海报暂时停住。',
  waiting: '海报待处理。',
}

/** What has come to a halt, or is done only in part. Undefined while everything takes its course. */
function haltedText(progress: PromoGenerationProgress): string | undefined {
  const { state, reason, videos, posters, editorial_state: cut, editorial_issue: issue } = progress
  const hasVideos = videos.completed === videos.total
  const hasPoster = posters.completed === posters.total
  const videoText = hasVideos ? `视频片段已保存（${videos.completed}/${videos.total}）。` : ''
  // A poster state that is absent or not in the table gets the general sentence that the poster
  // isn't finished.
  const posterText = hasPoster ? '海报已完成。' : (POSTER_TEXTS[progress.poster_state ?? ''] ?? '海报尚未完成。')
  const cutText = cut === 'queued' ? '剪辑任务已排队，等待处理。' : cut === 'running' ? '正在剪辑宣发视频。' : ''

  // Reasons come before states, so a blocked production that is short of budget names the budget
  // and not the general halt.
  if (reason === 'budget') return '生成预算不足，已保存当前进度。预算调整后可查看原任务。'
  if (reason === 'settlement') return '已保存生成的视频，正在核对原任务的费用。'
  if (issue) return `${videoText}${posterText}剪辑暂时无法开始，需工作人员处理。已有素材已保留。`
  if (state === 'blocked') {
    if (!hasVideos) return '生成暂时停住，已有进度已保留。可查看原任务的最新进度。'
    // With 4 of 4 clips saved and a blocked poster, the text joins the clip count, the poster's
    // sentence, any sentence on the cut and the closing hint.
    const rest = hasPoster ? '海报已保存，后续制作暂时停住。' : `${posterText}${cutText}`
    return `${videoText}${rest}可查看原任务的最新进度。`
  }
  if (state === 'checking') return '正在核对原生成任务的结果，已有素材已保留。'
  // Reached in states that are neither blocked nor checking: the clips are complete while the
  // poster still lags behind.
  if (hasVideos && !hasPoster) return `${videoText}${posterText}${cutText}`
  return cut === 'queued' ? '视频和海报素材已完成，剪辑任务已排队，等待处理。' : undefined
}

export function generationStatusText({ stage, progress, started, checking }: GenerationFacts): string {
  if (stage === 'unknown') {
    return checking ? '素材已确认，正在核对制作进度。' : '暂时无法确认制作进度，可以重新查看。'
  }
  // A stage with its own sentence hides whatever the progress says. If neither side yields a text,
  // the result is undefined and the lines below describe the normal course.
  const settled = (stage && STAGE_TEXTS[stage]) ?? (progress && haltedText(progress))
  if (settled) return settled
  if (stage === 'editing' || progress?.editorial_stage === 'editing') return '正在剪辑宣发视频…'
  // Any editorial stage other than 'editing' is told as preparation, so the check for 'editing'
  // has to come first.
  if (stage === 'preparing_package' || progress?.editorial_stage) return '正在准备剪辑所需素材…'
  if (!progress) return started ? '制作任务已启动，正在核对进度。' : '制作请求已提交，正在等待视频和海报生成。'
  if (progress.state === 'completed') return '本次视频和海报素材已生成。'
  if (progress.state === 'waiting') return '已确认资产，正在安排生成。'
  return progress.posters.completed === 1 ? '海报已完成，正在处理视频素材。' : '正在处理视频和海报素材。'
}
