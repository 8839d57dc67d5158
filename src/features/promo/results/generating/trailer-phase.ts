/*
 * Turns the server's state of a film into the words, percentage and steps of the progress page, by
 * means of fixed tables and without any state of its own. A state leads to a phase, and the phase
 * picks the surrounding texts. The phase and the completed steps from describeTrailerProgress are
 * the kind of input that describeSteps needs to build the list of steps.
 */
import type { PromoVodState } from '@/features/create/works/promo-states'

export type TrailerPhase = 'waiting' | 'transcoding' | 'ready' | 'failed'
export type TrailerStep = 'upload' | 'registered' | 'transcode'

interface TrailerProgress {
  phase: TrailerPhase
  progressPct: number
  headline: string
  stepsCompleted: readonly TrailerStep[]
}

const CODING = { phase: 'transcoding', headline: '正在转码宣发视频…' } as const

/**
 * The Record type demands a row for each state, so a new state doesn't compile until it has one.
 * 'failed' keeps the 72 of 'transcoding', so the bar stays where it was when transcoding fails.
 */
const PROGRESS: Readonly<Record<PromoVodState, TrailerProgress>> = {
  none: { phase: 'waiting', progressPct: 0, headline: '正在读取处理进度…', stepsCompleted: [] },
  uploaded: { ...CODING, progressPct: 34, stepsCompleted: ['upload'] },
  registered: { ...CODING, progressPct: 55, stepsCompleted: ['upload', 'registered'] },
  transcoding: { ...CODING, progressPct: 72, stepsCompleted: ['upload', 'registered'] },
  ready: {
    phase: 'ready',
    progressPct: 100,
    headline: '转码完成',
    stepsCompleted: ['upload', 'registered', 'transcode'],
  },
  failed: { phase: 'failed', progressPct: 72, headline: '转码失败', stepsCompleted: ['upload'] },
}

const LATER = { navTitle: '处理中', after: '进入宣发信息编辑页', wait: '可离开，完成后消息通知' }
const TEXTS: Readonly<Record<TrailerPhase, { navTitle: string; remaining: string; after: string; wait: string }>> = {
  waiting: { ...LATER, remaining: '读取中…' },
  transcoding: { ...LATER, remaining: '转码中…' },
  ready: { navTitle: '处理完成', remaining: '已完成', after: '可编辑宣发信息', wait: '成片已可预览' },
  failed: { navTitle: '处理失败', remaining: '已停止', after: '可重试转码', wait: '失败不会自动继续' },
}

/** How far the server is with an uploaded film, in words. */
export function describeTrailerProgress(state: PromoVodState) {
  // The two tables share no key, so neither spread overwrites the other. For example, 'registered'
  // gives 55 percent and the phase 'transcoding', whose row adds '转码中…' as what remains.
  const progress = PROGRESS[state]
  return { ...progress, ...TEXTS[progress.phase] }
}

/**
 * The order counts: describeSteps takes the first step that is missing from the completed ones as
 * the current one.
 */
const STEPS: readonly TrailerStep[] = ['upload', 'registered', 'transcode']

/**
 * A failure is laid to transcoding alone. Other unfinished steps of a failed film read '待完成'.
 */
const hasFailed = (step: TrailerStep, phase: TrailerPhase): boolean => step === 'transcode' && phase === 'failed'

function captionOf(step: TrailerStep, isDone: boolean, phase: TrailerPhase): string {
  // Being done outranks the phase, so an upload that succeeded keeps '已完成' in a film that failed
  // later.
  if (isDone) return '已完成'
  if (hasFailed(step, phase)) return '失败'
  if (step === 'transcode' && phase === 'transcoding') return '转码中…'
  return step !== 'transcode' && phase === 'waiting' ? '待读取' : '待完成'
}

export function describeSteps(phase: TrailerPhase, completed: readonly TrailerStep[]) {
  // With 'upload' and 'registered' completed this is 'transcode'. With all three completed it is
  // undefined, and no step is current.
  const next = STEPS.find((step) => !completed.includes(step))
  const labels = {
    upload: '上传完成',
    registered: '已登记 VOD',
    transcode: phase === 'ready' ? '转码完成' : phase === 'failed' ? '转码失败' : '转码中…',
  }
  return STEPS.map((step) => {
    const isDone = completed.includes(step)
    const isCurrent = step === next && phase !== 'ready'
    return {
      step,
      label: labels[step],
      isDone,
      isCurrent,
      hasFailed: !isDone && hasFailed(step, phase),
      caption: captionOf(step, isDone, phase),
    }
  })
}
