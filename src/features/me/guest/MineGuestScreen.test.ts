/*
 * Mounts the screen that a guest sees and works it through its buttons. The cases cover the tabs
 * and their hint to sign in, the events that the page and its menu send, and the message after
 * resetting the anonymous mark. They share `open`, which gives the screen and a `tap` that finds
 * buttons by label.
 */
import { mount } from '@vue/test-utils'
import { afterEach, expect, it, vi } from 'vitest'
import { messages } from '@/platform/messages/message-state'
import { storage } from '@/platform/storage'
import MineGuestScreen from './MineGuestScreen.vue'

// Restores the spied storage and clears the body, to which each screen is attached, so that one
// test can't disturb the next.
afterEach(() => {
  vi.restoreAllMocks()
  document.body.innerHTML = ''
})

function open(props: { initialWorksTab?: 'promos' | 'dramas' } = {}) {
  const screen = mount(MineGuestScreen, {
    props,
    attachTo: document.body,
    global: { stubs: { ScrollBody: { template: '<div><slot /></div>' } } },
  })
  // The aria-label counts before the text. A label that isn't found is passed over in silence, so
  // a missing button shows only in the expectations that follow.
  async function tap(label: string, within = '.mine-page__scroller'): Promise<void> {
    const buttons = screen.get(within).findAll('button')
    const named = buttons.find((button) => (button.attributes('aria-label') ?? button.text()) === label)
    await named?.trigger('click')
  }
  return { screen, tap }
}

it('tells what signing in would show, and lists only what there can be', async () => {
  const { screen, tap } = open({ initialWorksTab: 'promos' })
  await tap('收藏')
  expect(screen.get('[role=tabpanel]').text()).toBe('登录后查看你的收藏')
  expect(screen.findAll('[role=tab]').map((tab) => tab.text())).toEqual([
    '作品',
    '浏览',
    '点赞',
    '收藏',
    '故事',
    '视频',
  ])
  // Leaves out selected tabs that have an id; `get` takes the first match, which could otherwise
  // be one of those.
  expect(screen.get('[role=tab][aria-selected=true]:not([id])').text()).toBe('故事')
  screen.unmount()
})

it('leads to the library from its own entry, and from the menu to signing in', async () => {
  const { screen, tap } = open()
  await tap('资产库')
  expect(screen.emitted()).toMatchObject({ assets: [[]] })
  await tap('打开菜单')
  // The library and the settings lead to signing in, which makes two, and the scanner has its own
  // event. The single `assets` event is still the one from the page.
  for (const label of ['资产库', '设置', '扫一扫']) await tap(label, '[role=dialog]')
  expect(screen.emitted('login')).toHaveLength(2)
  expect(screen.emitted('scan')).toHaveLength(1)
  expect(screen.emitted('assets')).toHaveLength(1)
  screen.unmount()
})

it('says whether the anonymous mark was replaced', async () => {
  const { screen, tap } = open()
  await tap('打开菜单')
  const ID = 'lumo.playback-analytics.visitor-id'
  await tap('重置匿名播放标识', '[role=dialog]')
  const first = storage.get(ID)
  expect(messages.state.toast?.text).toBe('已重置匿名播放标识')
  // Makes writing fail, as a full storage would. The earlier mark must then survive, which the
  // last comparison shows.
  vi.spyOn(storage, 'set').mockImplementation(() => {
    throw new Error('full')
  })
  await tap('重置匿名播放标识', '[role=dialog]')
  expect(messages.state.toast?.text).toBe('暂时无法重置，请重试')
  expect(storage.get(ID)).toBe(first)
  screen.unmount()
})
