/*
 * Table tests that pin four answers for one set of facts at a time: heading, status text,
 * percentage and whether checking is offered. Each row pairs the facts with those answers in that
 * order, and one shared body runs the functions side by side.
 */
import { expect, it } from 'vitest'
import type { PromoGenerationProgress } from '../workbench/records/generation-progress'
import { canCheckGeneration, generationHeading, generationPercent, generationStatusText } from './generation-status'

/**
 * Four clips and one poster make five units: two clips and the poster give floor(100 * 3 / 5) =
 * 60, four clips without the poster give 80. `more` is spread last, so a row can override the
 * running state.
 */
const progressOf = (videos: number, posters: number, more: Partial<PromoGenerationProgress> = {}) => ({
  handoff: { ref: 'handoff', sha256: 'a'.repeat(64) },
  state: 'running' as const,
  reason: null,
  videos: { total: 4, completed: videos },
  posters: { total: 1 as const, completed: posters },
  ...more,
})

it.each([
  [
    { stage: 'generating', progress: progressOf(2, 1) },
    ['正在生成宣发视频', '海报已完成，正在处理视频素材。', 60, false],
  ],
  [
    {
      stage: 'blocked',
      progress: progressOf(4, 0, { state: 'blocked', reason: 'unavailable', poster_state: 'blocked' }),
    },
    ['正在生成宣发视频', '视频片段已保存（4/4）。海报暂时停住。可查看原任务的最新进度。', 80, true],
  ],
  [{ stage: 'unknown' }, ['宣发视频制作进度', '暂时无法确认制作进度，可以重新查看。', null, true]],
  [{ stage: 'failed' }, ['宣发视频制作进度', '宣发视频生成失败，已有素材已保留。', null, false]],
  [
    { stage: 'editing', progress: progressOf(4, 1, { editorial_stage: 'editing', editorial_state: 'running' }) },
    ['宣发视频后期制作', '正在剪辑宣发视频…', null, false],
  ],
  [{ stage: 'starting' }, ['正在生成宣发视频', '制作请求已提交，正在等待视频和海报生成。', null, true]],
] as const)('tells how far a video is: %j', (facts, told) => {
  // Without `inline` the percentage would be null in every row.
  const shown = { ...facts, inline: true }
  expect([
    generationHeading(shown),
    generationStatusText(shown),
    generationPercent(shown),
    canCheckGeneration(shown),
  ]).toEqual(told)
})
