import { mount } from '@vue/test-utils'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { builtPages } from '@/lib/routes/built-pages'
import MineServicesDrawer from './MineServicesDrawer.vue'

const { has } = builtPages

beforeEach(() => void vi.useFakeTimers({ toFake: ['performance', 'setTimeout', 'clearTimeout'] }))
afterEach(() => {
  vi.useRealTimers()
  vi.restoreAllMocks()
  builtPages.has = has
})

const open = (props: InstanceType<typeof MineServicesDrawer>['$props'] = {}) => {
  const drawer = mount(MineServicesDrawer, { props, attachTo: document.body })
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
  expect(drawer.emitted()).toMatchObject({ close: [[]], select: [['points']] })
  expect(drawer.emitted('resetAnonymousPlayback')).toBeUndefined()
  drawer.unmount()
})

it('is gone at once for whoever wants no motion', async () => {
  vi.spyOn(window, 'matchMedia').mockReturnValue({ matches: true } as MediaQueryList)
  const { drawer } = open()
  await drawer.get('[aria-label="关闭更多服务"]').trigger('click')
  expect(drawer.emitted('close')).toHaveLength(1)
  drawer.unmount()
})

it('lists what there is for this person in this build, and no group without entries', () => {
  const missing = ['pages/social/add-friend', 'pages/social/my-qr-code', 'pages/me/my-orders', 'pages/me/help-feedback']
  builtPages.has = (route) => !missing.includes(route)
  const { drawer } = open({ showEarnings: false })
  const groups = drawer.findAll('[role="group"]').map((group) => group.text())
  expect(groups).toEqual([
    '创作资产资产库角色采访',
    '我的记录浏览记录我的评论',
    '宣发互动我想看记录我代言记录',
    '账户服务积分中心',
    '扫一扫 设置',
  ])
  drawer.unmount()
})
