/*
 * Opens the drawer of services in a real document and checks how it closes, with and without
 * motion, and whom it shows earnings. Time is faked, so a test moves the clock on itself to get
 * past the opening or the leaving. Each drawer is unmounted at the end, since it hangs on
 * document.body.
 */
import { mount } from '@vue/test-utils'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import MineServicesDrawer from './MineServicesDrawer.vue'

// Only these three are faked. Promises run as usual, so awaiting a press still works.
beforeEach(() => void vi.useFakeTimers({ toFake: ['performance', 'setTimeout', 'clearTimeout'] }))
afterEach(() => {
  vi.useRealTimers()
  vi.restoreAllMocks()
})

const open = (props: InstanceType<typeof MineServicesDrawer>['$props'] = {}) => {
  const drawer = mount(MineServicesDrawer, { props, attachTo: document.body })
  // Lets timers of up to 400 ms after mounting run out before the first press.
  vi.advanceTimersByTime(400)
  const press = (label: string) =>
    drawer
      .findAll('button')
      .find((button) => button.text() === label)!
      .trigger('click')
  return { drawer, press }
}

it('leaves once, however often it is tapped, and takes no choice while it leaves', async () => {
  const { drawer, press } = open({ showAnonymousPlaybackReset: true })
  await press('积分中心')
  await drawer.trigger('click')
  await drawer.trigger('click')
  await press('设置')
  await press('重置匿名播放标识')
  expect(drawer.emitted('close')).toBeUndefined()
  vi.advanceTimersByTime(200)
  // Checks that close was emitted exactly once and that only the first choice counted. Other
  // recorded events, such as the clicks themselves, are ignored by toMatchObject.
  expect(drawer.emitted()).toMatchObject({ close: [[]], select: [['points']] })
  expect(drawer.emitted('resetAnonymousPlayback')).toBeUndefined()
  drawer.unmount()
})

it('is gone at once for whoever wants no motion', async () => {
  // Answers every media query with a match. No clock is moved on afterwards, so close must come
  // without a wait.
  vi.spyOn(window, 'matchMedia').mockReturnValue({ matches: true } as MediaQueryList)
  const { drawer } = open()
  await drawer.get('[aria-label="关闭更多服务"]').trigger('click')
  expect(drawer.emitted('close')).toHaveLength(1)
  drawer.unmount()
})

it('shows earnings to creators alone', () => {
  const accountOf = (showEarnings: boolean) => {
    const { drawer } = open({ showEarnings })
    const groups = drawer.findAll('[role="group"]').map((group) => group.text())
    drawer.unmount()
    return groups.find((text) => text.startsWith('账户服务'))
  }
  expect([accountOf(true), accountOf(false)]).toEqual(['账户服务我的收益积分中心我的订单', '账户服务积分中心我的订单'])
})
