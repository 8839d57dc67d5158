/*
 * Words for the styling screen: one status line, and a list of three steps with the standing of
 * each. The phase of the generation comes first, and the stage of the job counts only where the
 * phase has no words of its own. Both step lists, for a real photo and for a sample, are built by
 * the same helper from labels and a current index.
 */
import type { RedCarpetGenerationState } from '../generation-state'

type Generation = Pick<RedCarpetGenerationState, 'phase' | 'job'>

const STATUS: Partial<Record<RedCarpetGenerationState['phase'], string>> = {
  submitting: '正在上传并确认照片',
  unknown: '生成结果正在核对',
  failed: '本次生成未完成',
  cancelled: '本次任务已取消',
}

export function stylingStatus({ phase, job }: Generation): string {
  const ended = STATUS[phase]
  if (ended) return ended
  if (job?.stage === 'completed') return '红毯照片已准备就绪'
  return job && job.stage !== 'look' ? `纪念照生成中 · 已完成 ${job.outputs.length}/3` : '正在生成红毯造型'
}

const STEPS = ['确认照片', '生成红毯造型', '生成三视角纪念照']
const SAMPLE_STEPS = ['确认人像', '匹配红毯造型', '准备入场']

/** What the current step says, and those after it. */
const WORKING = ['进行中', '等待中'] as const
const STANDINGS: Partial<Record<RedCarpetGenerationState['phase'], readonly [string, string]>> = {
  failed: ['未完成', '未开始'],
  cancelled: ['已取消', '未开始'],
  unknown: ['待确认', '等待中'],
}

export interface StylingStep {
  label: string
  isDone: boolean
  isCurrent: boolean
  standing: string
}

function describe(
  labels: readonly string[],
  current: number,
  standing: readonly [string, string] = WORKING,
): StylingStep[] {
  const [now, later] = standing
  // With current 1 the standings read 已完成, 进行中, 等待中. A current of 3 lies past the last label, so
  // all three are done and none is current.
  return labels.map((label, index) => ({
    label,
    isDone: index < current,
    isCurrent: index === current,
    standing: index < current ? '已完成' : index === current ? now : later,
  }))
}

/**
 * A phase without an entry gives undefined, which makes the default WORKING apply.
 */
export const stylingSteps = (phase: RedCarpetGenerationState['phase'], current: number) =>
  describe(STEPS, current, STANDINGS[phase])

/** The last step of a sample has nothing to wait for. */
export const sampleSteps = (current: number) => describe(SAMPLE_STEPS, current === 2 ? 3 : current)
