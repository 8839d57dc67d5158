/*
 * Mounts the red carpet with a sample portrait in preview and moves a fake clock through its timed
 * steps. One case walks from portrait to finale; the other checks that props coming back from the
 * page don't disturb the running time.
 */
import { mount } from '@vue/test-utils'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import type { LobbyTicketView } from '../lobby/lobby-ticket-view'
import PremiereRedCarpetExperience from './PremiereRedCarpetExperience.vue'
import { createRedCarpetState, type RedCarpetState } from './red-carpet-state'

const data: LobbyTicketView = {
  dramaTitle: '伞下',
  creatorName: '主创',
  guestName: '小满',
  ticketTier: '观礼票',
  seatLabel: '',
  seatCode: '',
  startsAt: null,
  counts: { guest: 0, family: 0, audience: 0 },
  blessings: [],
}
const sample: RedCarpetState = { ...createRedCarpetState(), view: 'portrait', role: 'guest', portraitId: 'young-woman' }

// The clock must be faked before a case mounts the component, or its timers would run in real
// time.
beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

it('walks with a sample from its portrait to its souvenirs, and tells each step', async () => {
  const carpet = mount(PremiereRedCarpetExperience, { props: { data, initialState: sample, presentation: 'preview' } })
  // A label wins over the text of a button. A name that isn't found clicks nothing and raises no
  // error, so the mistake shows only in the next expectation.
  const press = async (name: string) => {
    await carpet
      .findAll('button')
      .find((button) => (button.attributes('aria-label') ?? button.text()) === name)
      ?.trigger('click')
  }
  expect(carpet.text()).toMatch(/今晚的聚光灯，为你而亮.*已选择 · 示例人像/)
  await carpet.get('[role="checkbox"]').trigger('click')
  await press('踏上红毯')
  expect(carpet.text()).toContain('第 3/5 步 · 确认人像')
  expect(carpet.get('img[alt="红毯造型"]').attributes('src')).toContain('portrait-young')
  await vi.advanceTimersByTimeAsync(2650)
  expect(carpet.text()).toMatch(/记者席已准备就绪.*准备入场已完成.*示例效果演示/)
  await vi.advanceTimersByTimeAsync(1350 + 9600)
  expect(carpet.text()).toContain('《伞下》线上首映礼')
  await press('分享大片')
  // In a preview, pressing share passes nothing on to the page.
  expect(carpet.emitted('share')).toBeUndefined()
  const views = carpet.emitted<[RedCarpetState]>('stateChange')?.map(([{ view }]) => view)
  // A view may be told several times; the set drops the repeats and keeps the order of first
  // appearance.
  expect([...new Set(views)]).toEqual(['portrait', 'styling', 'red-carpet', 'finale'])
})

it('keeps its time when the page hands back the step that it was told', async () => {
  const first: RedCarpetState = { ...sample, view: 'styling' }
  const carpet = mount(PremiereRedCarpetExperience, { props: { data, initialState: first, presentation: 'preview' } })
  await vi.advanceTimersByTimeAsync(1300)
  const told = carpet.emitted<[RedCarpetState]>('stateChange')?.[0]?.[0]
  await vi.advanceTimersByTimeAsync(1000)
  await carpet.setProps({ initialState: told })
  // 1300, 1000 and 350 add up to the 2650 ms after which the first case sees this text. Had the
  // returned state restarted the step, only 350 ms would have passed.
  await vi.advanceTimersByTimeAsync(350)
  expect(carpet.text()).toContain('记者席已准备就绪')
  // A state that differs from the one told does move the view.
  await carpet.setProps({ initialState: { ...sample, view: 'finale' } })
  expect([carpet.text().includes('所有镜头，都在看你'), carpet.emitted('stateChange')?.length]).toEqual([true, 2])
})
