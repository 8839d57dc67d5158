/*
 * Checks the tab bar's badge, its choice of tabs, its pictures and what a tap leads to. The badge
 * count and the visible tabs come from a shared object that tests change in place, while the
 * navigation tests go through the page host and its interceptors.
 */
import { existsSync } from 'node:fs'
import { mount } from '@vue/test-utils'
import { afterEach, expect, it, vi } from 'vitest'
import { defineComponent, h } from 'vue'
import { ROOT_TABS, type RootTabId } from '@/lib/routes/root-tabs'
import { addNavigationInterceptor, startPageHost, switchTab } from '@/platform/page-host'
import { providePage } from '@/platform/page-host/use-page'
import AppTabShell from './AppTabShell.vue'
import { tabBarConnections } from './tab-bar-connections'

/**
 * A copy of the values, since the object itself is changed by the tests; assigning it back keeps
 * one test from affecting the next.
 */
const initial = { ...tabBarConnections }
afterEach(() => void Object.assign(tabBarConnections, initial))

// The badge is capped at 99+, but the spoken label keeps the full number. At 0 both leave the
// count out.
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
  // The paths are relative to the working directory, so this holds only when the tests run from
  // the folder that contains `public`.
  const missing = pictures.map((picture) => `public${picture.attributes('src')}`).filter((path) => !existsSync(path))
  expect(missing).toEqual([])
})

it('marks the tapped tab while its page is loaded, and the old one again when that fails', async () => {
  const loads: (() => void)[] = []
  // Each load stays pending until its stored function is called, which lets the test look at the
  // bar in between.
  const load = () => new Promise<never>((_, reject) => loads.push(() => reject(new Error('offline'))))
  startPageHost({ pages: (route) => (route.includes('home') ? async () => ({ default: {} }) : load), hooks: {} })
  // Home has to be the current page before the first tap, so that there is a tab to return to.
  await switchTab('/pages/consume/home')
  const bar = mount(AppTabShell, { props: { active: 'home' } })
  const marked = () => bar.findAll('.tab-bar__tab--active').map((tab) => tab.text())
  await bar.get('[data-tab-id=create]').trigger('click')
  expect(marked()).toEqual(['创作'])
  // The highlight runs ahead to the tapped tab, while `aria-current` stays with the page that is
  // still on view.
  expect(bar.get('[aria-current]').text()).toBe('首页')
  await bar.get('[data-tab-id=launch]').trigger('click')
  expect(marked()).toEqual(['首映礼'])
  // Fails the load of the first tap too, although the second tap has replaced it.
  for (const fail of loads) fail()
  // The failure passes through several promises before it reaches the bar, so the check is
  // repeated until it holds.
  await vi.waitFor(() => expect(marked()).toEqual(['首页']))
})

it('leads to the own page of a tab from others that belong to it', async () => {
  const opened: string[] = []
  const stop = addNavigationInterceptor((call) => {
    if (call.kind === 'switchTab') opened.push(call.url)
    return 'refuse'
  })
  for (const route of ['pages/me/mine-guest', 'pages/me/mine-home']) {
    const Page = defineComponent(() => {
      providePage({ id: 1, route, fullPath: route, options: {} })
      return () => h(AppTabShell, { active: 'me' })
    })
    await mount(Page).get('[data-tab-id=me]').trigger('click')
  }
  // Otherwise the interceptor would go on answering for later navigation.
  stop()
  // Two taps leave one entry: the guest page leads to the tab's own page, and a tap on that page
  // itself switches nowhere.
  expect(opened).toEqual(['/pages/me/mine-home'])
})
