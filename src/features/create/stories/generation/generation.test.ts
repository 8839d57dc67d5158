/*
 * Pins down the texts and actions that a story's writing leads to, and the timing of the progress
 * bar. The label and notice functions are called directly with small sets of facts, while the bar
 * is mounted in its component and moved along by fake timers.
 */
import { mount } from '@vue/test-utils'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { creationTaskStatusLabel } from './creation-task-label'
import { describeGeneration } from './generation-notice-texts'
import StoryGenerationFloat from './StoryGenerationFloat.vue'

// The first row holds that status goes before stage, the fourth that productStage goes before
// stage.
it.each([
  [{ status: 'queued', stage: 'completed' }, '等待开始创作'],
  [{ status: 'failed', errorCode: 'writer_manuscript_too_short' }, '文稿篇幅不足，暂未交付'],
  [{ status: 'retrying', errorCode: 'writer_manuscript_too_short' }, '文稿篇幅不足，正在尝试补写'],
  [{ status: 'running', productStage: 'completed', stage: 'planning' }, '文稿已完成'],
  [{ status: 'running', activity: 'reviewing' }, '文稿审校中'],
])('calls a task %j "%s"', (task, label) => {
  expect(creationTaskStatusLabel(task)).toBe(label)
})

const failed = { state: 'failed', retryable: true } as const
// The two outline rows differ only in activity: a task that merely rests leads to the list of
// stories instead. A running story has no action, hence the undefined pair.
it.each([
  [{ ...failed, retryRecoveryState: 'failed' }, 'confirm', '重试确认'],
  [failed, 'retry', '重新准备契约卡'],
  [{ state: 'failed', hasOutline: true } as const, 'outline', '查看大纲'],
  [{ state: 'failed', hasOutline: true, activity: '创作待处理' } as const, 'open', '查看我的故事'],
  [{ state: 'done' } as const, 'open', '预览故事文稿'],
  [{ state: 'done', canPreview: false } as const, 'open', '查看我的故事'],
  [{ state: 'running' } as const, undefined, undefined],
])('offers after %j to %s', (outcome, kind, label) => {
  const { action } = describeGeneration(outcome)
  expect([action?.kind, action?.label]).toEqual([kind, label])
})

it('says that a story has failed only when it has', () => {
  const descriptions = ['', '创作待处理'].map(
    (activity) => describeGeneration({ state: 'failed', activity }).description,
  )
  expect(descriptions).toEqual(['本次生成已结束，请在故事对话中重新确认后再试。', '创作待处理，可查看原任务状态。'])
})

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

it('gets along for six seconds, waits for the news, and is full with it', async () => {
  const window = mount(StoryGenerationFloat, { props: { visible: true, phase: 'progress', flightVisible: false } })
  const progress = () => window.find('[role="progressbar"]').attributes('aria-valuenow')
  const after = async (ms: number) => {
    await vi.advanceTimersByTimeAsync(ms)
    return progress()
  }
  expect(progress()).toBe('6')
  // Half of the rise gives 6 + 84 × 0.5 = 48. A further minute can't pass 90; only the state
  // 'done' fills the bar.
  expect(await after(3000)).toBe('48')
  expect(await after(60_000)).toBe('90')
  await window.setProps({ state: 'done' })
  expect(progress()).toBe('100')
  window.unmount()
})
