/*
 * Holds the page list, the screen registry and the tab table against each other, then checks how
 * addresses are matched to tabs. The fixed counts make a change in the registry's compact tables
 * show up here, so whoever adds or drops a screen adjusts them too. The failure cases pass altered
 * copies to checkRootTabs and leave the real tables alone.
 */
import { expect, it } from 'vitest'
import { isPageRoute, PAGE_ROUTES } from './page-routes'
import { isRootTabRoute, resolveRootTabRoute, ROOT_TABS, rootTabIdOf, routePathOf } from './root-tabs'
import { checkRootTabs } from './root-tab-screens'
import { SCREEN_REGISTRY } from './screen-registry'

it('holds every page once, and in the registry only screens that are pages', () => {
  expect(new Set(PAGE_ROUTES).size).toBe(PAGE_ROUTES.length)
  expect(SCREEN_REGISTRY).toHaveLength(149)
  const ids = new Set(SCREEN_REGISTRY.map(({ screenId }) => screenId))
  // A set drops duplicates, so 149 ids for 149 entries mean that no id occurs twice.
  expect(ids.size).toBe(149)
  expect(SCREEN_REGISTRY.filter(({ routePath }) => !isPageRoute(routePath))).toEqual([])
  // An alias or a parent is only a name in a table; a misspelt one would otherwise point to no
  // screen.
  const relatives = SCREEN_REGISTRY.flatMap(({ aliasOf, parentScreenId }) => [aliasOf, parentScreenId])
  expect(relatives.filter((id) => id !== null && !ids.has(id))).toEqual([])
})

it('describes the screens of the registry', () => {
  const count = (fields: object) =>
    SCREEN_REGISTRY.filter((screen) =>
      Object.entries(fields).every(([key, value]) => Reflect.get(screen, key) === value),
    ).length
  // 91 screens lie in the signed-in areas; mine-guest drops out and four launch screens join,
  // which makes 94.
  expect(count({ requiresAuth: true })).toBe(94)
  expect(count({ kind: 'alias' })).toBe(8)
  expect(count({ kind: 'state-screen', screenState: 'check-in' })).toBe(1)
  // Eight screens of h5 and the four that are named one by one.
  expect(count({ linkPolicy: 'verified-link' })).toBe(12)
  expect(count({ linkPolicy: 'none' })).toBe(3)
  expect(count({ sourceKind: 'derived' })).toBe(5)
})

it('stops the start when a tab has lost its screen', () => {
  checkRootTabs()
  // The registry knows the screen as "messages", while the id of its tab is "message".
  const without = SCREEN_REGISTRY.filter(({ screenId }) => screenId !== 'messages')
  expect(() => checkRootTabs(ROOT_TABS, without)).toThrow('mobile-navigation: missing registry screen messages')
  // The screen ids stay, so each lookup succeeds and the paths differ; home is named because it
  // comes first.
  const moved = ROOT_TABS.map((tab) => ({ ...tab, routePath: `${tab.routePath}-2` }))
  expect(() => checkRootTabs(moved)).toThrow(
    'mobile-navigation: registry routePath drift for home: pages/consume/home !== pages/consume/home-2',
  )
  // checkRootTabs compares paths only, so the sign-in flags of both tables are compared here.
  const screens = ROOT_TABS.map(({ screenId }) => SCREEN_REGISTRY.find((screen) => screen.screenId === screenId))
  expect(ROOT_TABS).toEqual(screens.map((screen) => expect.objectContaining({ requiresAuth: screen?.requiresAuth })))
})

it('knows a tab root by its whole path', () => {
  expect(routePathOf('/pages/me/mine-home?tab=works')).toBe('pages/me/mine-home')
  expect(isRootTabRoute('/pages/consume/home?from=push')).toBe(true)
  expect(rootTabIdOf('/pages/launch/conference')).toBe('launch')
  expect(rootTabIdOf('/pages/launch/conference-room')).toBeNull()
})

// Covers an escaped path, an escape that can't be decoded, and "mefoo", which must not pass for
// the area "me".
it.each([
  ['/pages/me/settings?x=1', '/pages/me/mine-home'],
  ['pages/launch/conference-room', '/pages/launch/conference'],
  ['%2Fpages%2Fsocial%2Fchat-thread', '/pages/social/messages'],
  ['/pages/me/%zz', '/pages/me/mine-home'],
  ['/pages/mefoo', '/pages/consume/home'],
  ['/pages/auth/login', '/pages/consume/home'],
  ['', '/pages/consume/home'],
])('%s belongs to the tab %s', (url, tab) => {
  expect(resolveRootTabRoute(url)).toBe(tab)
})
