import { existsSync } from 'node:fs'
import { mount } from '@vue/test-utils'
import { afterEach, expect, it } from 'vitest'
import { ROOT_TABS, type RootTabId } from '@/lib/routes/root-tabs'
import AppTabShell from './AppTabShell.vue'
import { tabBarConnections } from './tab-bar-connections'

const initial = { ...tabBarConnections }
afterEach(() => void Object.assign(tabBarConnections, initial))

it.each([
  { count: 0, badge: [], spoken: '消息' },
  { count: 7, badge: ['7'], spoken: '消息，7 条未读消息' },
  { count: 100, badge: ['99+'], spoken: '消息，100 条未读消息' },
])('tells of $count unread messages', ({ count, badge, spoken }) => {
  tabBarConnections.badgeCount = count
  const tab = mount(AppTabShell).get('[data-tab-id=message]')
  expect(tab.findAll('.tab-bar__badge').map((element) => element.text())).toEqual(badge)
  expect(tab.attributes('aria-label')).toBe(spoken)
})

it('shows a limited set of tabs as soon as it is told to', async () => {
  const bar = mount(AppTabShell)
  expect(bar.findAll('button')).toHaveLength(5)
  tabBarConnections.visibleTabs = ROOT_TABS.slice(0, 1)
  await bar.vm.$nextTick()
  expect(bar.findAll('button').map((tab) => tab.text())).toEqual(['首页'])
})

// The bar of each tab root, and what a page may ask for besides.
it.each<{ active: RootTabId | null; dark?: boolean }>([
  { active: 'home' },
  { active: 'launch', dark: true },
  { active: 'create' },
  { active: 'message' },
  { active: 'me' },
  { active: null },
  { active: null, dark: true },
])('has a picture for every tab: $active, dark: $dark', (props) => {
  const pictures = mount(AppTabShell, { props }).findAll('img')
  const missing = pictures.map((picture) => `public${picture.attributes('src')}`).filter((path) => !existsSync(path))
  expect(missing).toEqual([])
})
