/*
 * Mounts the stage under fake timers and reads its header line and speech text while the props
 * change. Time moves only through labelAfter, which also waits for Vue to render before it reads,
 * so each expected label belongs to an exact moment.
 */
import { mount } from '@vue/test-utils'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { nextTick } from 'vue'
import ConferenceCeremonyStage from './ConferenceCeremonyStage.vue'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

const words = '谢谢你们。晚安！'

it('tells what happens on the stage when it happens, and nothing of a phase that is over', async () => {
  const stage = mount(ConferenceCeremonyStage, { props: { kind: 'opening', phase: 'intro' } })
  const labelAfter = async (ms: number): Promise<string> => {
    vi.advanceTimersByTime(ms)
    await nextTick()
    return stage.get('header p').text()
  }
  expect([await labelAfter(0), await labelAfter(1300)]).toEqual(['直播中 · 灯光渐暗', '直播中 · 主创登场'])
  // The 1300 ms of the opening don't count here: the curtain starts from its own first label.
  await stage.setProps({ kind: 'curtain' })
  expect([await labelAfter(0), await labelAfter(800)]).toEqual(['谢幕即将开始', '幕帘开启'])
  await stage.setProps({ phase: 'speech' })
  expect(await labelAfter(3000)).toBe('主创致谢中')
  // A stage that isn't active stands still, so even nine seconds later it shows the first label.
  await stage.setProps({ phase: 'intro', active: false })
  expect(await labelAfter(9000)).toBe('谢幕即将开始')
  stage.unmount()
})

it('shows the sentence that is heard, and all words when nothing can be heard', async () => {
  const props = { kind: 'opening', phase: 'speech', words, positionSeconds: 6, durationSeconds: 10 } as const
  // Six of ten seconds are over, which is in the second half, so the second of two sentences is
  // heard.
  const stage = mount(ConferenceCeremonyStage, { props })
  expect(stage.text()).toContain('晚安！')
  expect(stage.text()).not.toContain('谢谢你们。')
  await stage.setProps({ failed: true })
  expect(stage.text()).toContain(words)
  for (const button of stage.findAll('.app-button')) await button.trigger('click')
  // Each event came once and carries nothing.
  expect([stage.emitted('retry'), stage.emitted('continue')]).toEqual([[[]], [[]]])
  stage.unmount()
})
