/*
 * Mounts the panel once per case and compares its button texts and the `role` of its root. Without
 * a label the state picks its own action, a given `actionLabel` is shown instead, and null leaves
 * no button.
 */
import { mount } from '@vue/test-utils'
import { expect, it } from 'vitest'
import AppCommonStatePanel from './AppCommonStatePanel.vue'

it.each([
  { props: { state: '404' }, actions: ['回我的'], role: 'alert' },
  { props: { state: 'empty' }, actions: ['重新加载'], role: undefined },
  { props: { state: 'error', actionLabel: '返回' }, actions: ['返回'], role: 'alert' },
  { props: { state: 'error', actionLabel: null }, actions: [], role: 'alert' },
  { props: { state: 'loading' }, actions: [], role: 'status' },
] as const)('offers a way on and speaks up as it should: %o', ({ props, actions, role }) => {
  const panel = mount(AppCommonStatePanel, { props })
  expect(panel.findAll('button').map((button) => button.text())).toEqual(actions)
  expect(panel.attributes('role')).toBe(role)
})
