/*
 * Checks how the page shell meets the status bar for a given route and properties, and when it has
 * a tab bar.
 */
import { mount } from '@vue/test-utils'
import { expect, it } from 'vitest'
import { defineComponent, h } from 'vue'
import { providePage } from '@/platform/page-host/use-page'
import AppPageShell from './AppPageShell.vue'

function openShell(route: string, props: InstanceType<typeof AppPageShell>['$props']) {
  const page = { id: 1, route, fullPath: route, options: {} }
  return mount(
    defineComponent({
      // The page is provided by a parent, because a component's own `provide` reaches only its
      // descendants.
      setup() {
        providePage(page)
        return () => h(AppPageShell, props)
      },
    }),
  )
}

// The two settings cases with the same route differ by the request alone: 'none' with just a tab,
// 'chrome' once `insetTop` asks for it.
it.each([
  { route: 'pages/consume/home', props: {}, inset: 'immersive' },
  { route: 'pages/launch/conference', props: { tab: 'launch' }, inset: 'chrome' },
  { route: 'pages/me/mine-home', props: { tab: 'me', insetTop: 'immersive' }, inset: 'immersive' },
  { route: 'pages/launch/conference-room', props: {}, inset: 'none' },
  { route: 'pages/me/settings', props: { tab: 'me' }, inset: 'none' },
  { route: 'pages/me/settings', props: { insetTop: 'chrome' }, inset: 'chrome' },
] as const)('meets the status bar on $route with $props: $inset', ({ route, props, inset }) => {
  const shell = openShell(route, props)
  expect(shell.get('main').classes()).toContain(`app-page-shell__body--${inset}`)
  // The key's presence in the case decides here, so the bar depends on the `tab` property and not
  // on the route.
  expect(shell.find('nav').exists()).toBe('tab' in props)
})
