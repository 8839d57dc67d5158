/*
 * Estimates progress from elapsed time, as no real measure comes in, and picks the line of text
 * shown with it. Becoming visible restarts the bar, and a state other than running stops it.
 */
import { onScopeDispose, shallowRef, watch } from 'vue'
import { monotonicNowMs } from '@/platform/clock'

const START = 6
const END = 90
const RISE_MS = 6000
const TICK_MS = 100

/** A bar that gets along for six seconds and then waits for the news. */
export function useGenerationProgress(isVisible: () => boolean, state: () => string) {
  const progress = shallowRef(START)
  let timer: ReturnType<typeof setInterval> | undefined
  const stop = (): void => clearInterval(timer)

  watch(
    isVisible,
    (visible) => {
      // Ends an earlier interval first, so that two never write to the same bar.
      stop()
      progress.value = START
      if (!visible) return
      const startedAt = monotonicNowMs()
      timer = setInterval(() => {
        // Reckoned from the clock and not by counting ticks, so late ticks don't slow the bar:
        // 1500 ms give 6 + 84 × 0.25 = 27.
        const share = Math.max(0, Math.min(1, (monotonicNowMs() - startedAt) / RISE_MS))
        if (state() === 'running') progress.value = Math.min(END, Math.round(START + (END - START) * share))
      }, TICK_MS)
    },
    { immediate: true },
  )
  watch(state, (next) => {
    // A failure leaves the bar where it stood.
    if (next === 'running') return
    stop()
    if (next === 'done') progress.value = 100
  })
  onScopeDispose(stop)
  return progress
}

const FLOAT_TEXTS: Readonly<Record<string, string>> = {
  故事规划中: '正在梳理人物设定与章节结构...',
  文稿创作中: '已完成故事线梳理，正在生成正文初稿。',
  文稿审校中: '已完成人物设定与章节拆分，正在润色正文和封面简介。',
  文稿修改中: '已完成人物设定与章节拆分，正在润色正文和封面简介。',
  正在整理成稿: '已完成人物设定与章节拆分，正在润色正文和封面简介。',
}

interface FloatStanding {
  state: string
  launchMode: boolean
  activityLabel: string
  progress: number
}

/**
 * Failure goes before launch mode, and that before the label; progress decides only when there is
 * no label.
 */
export function floatStatusLine({ state, launchMode, activityLabel, progress }: FloatStanding): string {
  if (state === 'failed') return '故事处理暂未完成，请在「我的故事」查看。'
  if (launchMode) return '正在梳理人物设定与章节结构...'
  if (activityLabel) return FLOAT_TEXTS[activityLabel] ?? activityLabel
  if (progress >= 68) return '已完成人物设定与章节拆分，正在润色正文和封面简介。'
  return progress >= 34 ? '已完成故事线梳理，正在生成正文初稿。' : '正在梳理人物设定与章节结构...'
}
