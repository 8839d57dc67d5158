/*
 * Mounts the whole screen and judges it from outside, by its buttons, its text and the events it
 * emits. `openScreen` starts from a known user whose novel list is ready, lets a test override any
 * prop, and returns helpers that read the rendered result afresh at each call. Who has closed the
 * points banner is remembered outside the component, so that memory has to be emptied after each
 * test, or one test would hide the banner from the next.
 */
import { flushPromises, mount } from '@vue/test-utils'
import { afterEach, expect, it } from 'vitest'
import { decodeConsumerProfile } from '@/features/account/consumer-profile'
import type { MyPremiereItem } from '@/features/launch/apply/my-premieres'
import { dismissedPointsBannerUsers } from './dismissed-banners'
import type { MineHomeProps } from './mine-home-props'
import MineHomeScreen from './MineHomeScreen.vue'

const profileOf = (userId: string) => decodeConsumerProfile({ userId, displayName: '林晚', tags: ['雨夜'] })

function openScreen(props: Partial<MineHomeProps> = {}) {
  const screen = mount(MineHomeScreen, {
    props: { profile: profileOf('lin'), novelWorksState: 'ready', ...props },
    // One needs a phone's page, which it keeps from bouncing, the other a server.
    global: { stubs: { ScrollBody: { template: '<div><slot /></div>' }, MineHomeActivityPanel: true } },
  })
  // A button is known by its `aria-label`, or by its text when it has none. If there is no such
  // button, nothing is clicked and the result is undefined, so a wrong label shows up only in the
  // expectation that follows.
  const press = (label: string): Promise<void> | undefined =>
    screen
      .findAll('button')
      .find((button) => (button.attributes('aria-label') ?? button.text()) === label)
      ?.trigger('click')
  const has = (words: string): boolean => screen.text().includes(words)
  const tabs = (): string[] => screen.findAll('[aria-label=作品类型] [role=tab]').map((tab) => tab.text())
  return { screen, press, has, tabs }
}

afterEach(() => dismissedPointsBannerUsers.clear())

it('closes the banner for whoever says so twice, until the app is closed', async () => {
  const { screen, press, has } = openScreen()
  await press('关闭推荐活动')
  await press('取消')
  expect(has('做任务 领积分')).toBe(true)
  await press('关闭推荐活动')
  await press('确认关闭')
  expect(has('做任务 领积分')).toBe(false)
  // A second mount for the same user starts with fresh component state, so the banner can stay
  // away only because the choice is kept outside the component.
  expect(openScreen().has('做任务 领积分')).toBe(false)
  // The choice belongs to one user id: on the very same screen, `chen` still gets the banner that
  // `lin` has closed.
  await screen.setProps({ profile: profileOf('chen') })
  expect(has('做任务 领积分')).toBe(true)
})

it.each([
  [{ profile: profileOf('') }, '没能读取资料，请重试一次。', false],
  [{}, '资料更新失败，显示上次结果', true],
])('says what is known of somebody whose profile failed', async (known, words, isKnown) => {
  // Both profiles bear the name 林晚, so in the first case the name is missing because the user id
  // is empty, not because there is no name to show. With the id `lin` the earlier result stays,
  // along with the banner.
  const { screen, press, has } = openScreen({ ...known, profileError: '请重试一次。' })
  expect([has(words), has('林晚'), has('做任务 领积分')]).toEqual([true, isKnown, isKnown])
  await press('重试')
  expect(screen.emitted('retry-region')).toEqual([['profile']])
})

it('leaves the lists that exist only of own works for what was liked', async () => {
  const { screen, press, tabs } = openScreen({ worksTab: 'premieres' })
  expect(tabs()).toEqual(['故事', '宣发视频', '视频', '首映礼'])
  await press('点赞')
  expect(tabs()).toEqual(['故事', '视频'])
  // Premieres don't exist among liked things, so the screen itself asks its parent to go to
  // `novels`. The `worksTab` prop still says `premieres` here, as nobody answers the event.
  expect(screen.emitted('select-works-tab')).toEqual([['novels']])
})

it('shows premieres of one kind, and all again after another list', async () => {
  const premiereOf = (status: MyPremiereItem['status']): MyPremiereItem => ({
    id: status,
    dramaTitle: `${status}的首映`,
    status,
    slotLabel: '',
    deadlineAt: '',
    assistCount: 0,
    threshold: 1,
    remain: 1,
    cancelReason: null,
    watchReserveCount: null,
  })
  const premiereItems = (['booking', 'scheduled', 'live', 'cancelled', 'ended'] as const).map(premiereOf)
  const { screen, press } = openScreen({ worksTab: 'premieres', premiereState: 'ready', premiereItems })
  // Each id equals its status and is part of the title, as in "live的首映", so looking for the ids in
  // the text tells which cards are drawn.
  const shown = (): string[] => premiereItems.map(({ id }) => id).filter((id) => screen.text().includes(id))
  await press('首映礼筛选：全部')
  await press('预约成功')
  // One filter can cover several states: a premiere that is live still counts as successfully
  // booked.
  expect(shown()).toEqual(['scheduled', 'live'])
  // Leaving for another list and coming back must drop the filter, or somebody would return to a
  // list that seems to lack premieres.
  await screen.setProps({ worksTab: 'novels' })
  await screen.setProps({ worksTab: 'premieres' })
  expect(shown()).toHaveLength(5)
})

it('tells once that a list stands, for whatever can wait until then', async () => {
  const { screen } = openScreen({ novelWorksState: 'loading' })
  // A change of another prop draws the screen again while the list is still loading, which must
  // not count as stable.
  await screen.setProps({ profilePending: true })
  expect(screen.emitted('first-screen-stable')).toBeUndefined()
  await screen.setProps({ novelWorksState: 'ready' })
  // The event may come a few ticks after the new props, so pending promises are settled before it
  // is counted.
  await flushPromises()
  expect(screen.emitted('first-screen-stable')).toHaveLength(1)
})
