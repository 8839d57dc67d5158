/*
 * Checks that a waiting button neither submits its form nor emits a click, yet still reads as busy
 * and not as disabled.
 */
import { mount } from '@vue/test-utils'
import { expect, it, vi } from 'vitest'
import { h } from 'vue'
import AppButton from './AppButton.vue'

it.each([
  [false, 1],
  [true, 0],
])('while waiting (%s) sends its form %i times', async (loading, count) => {
  // The handler stops the browser's own submit, so that only the calls are counted.
  const send = vi.fn((event: Event) => event.preventDefault())
  const form = mount(
    () => h('form', { onSubmit: send }, h(AppButton, { submit: true, loading, waitLabel: '提交中…' })),
    { attachTo: document.body },
  )
  form.get('button').element.click()
  expect(send).toHaveBeenCalledTimes(count)
  form.unmount()
})

it('says what is under way instead of looking switched off, also where its owner switches it off meanwhile', async () => {
  const button = mount(AppButton, { props: { waitLabel: '正在支付…' }, slots: { default: '立即支付' } })
  expect(button.text()).not.toContain('正在支付…')
  // Both props arrive together here, and loading wins: the label changes and the disabled
  // attribute stays off the element.
  await button.setProps({ loading: true, disabled: true })
  expect(button.text()).toContain('正在支付…')
  expect(button.attributes()).not.toHaveProperty('disabled')
  expect(button.attributes('aria-busy')).toBe('true')
  await button.trigger('click')
  expect(button.emitted('click')).toBeUndefined()
})
