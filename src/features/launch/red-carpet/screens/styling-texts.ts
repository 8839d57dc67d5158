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

/** What the current step says, and those after it. */
const STANDINGS: Partial<Record<RedCarpetGenerationState['phase'], readonly [string, string]>> = {
  failed: ['未完成', '未开始'],
  cancelled: ['已取消', '未开始'],
  unknown: ['待确认', '等待中'],
}

export function stylingSteps(phase: RedCarpetGenerationState['phase'], current: number) {
  const [now, later] = STANDINGS[phase] ?? ['进行中', '等待中']
  return STEPS.map((label, index) => ({
    label,
    isDone: index < current,
    isCurrent: index === current,
    standing: index < current ? '已完成' : index === current ? now : later,
  }))
}
