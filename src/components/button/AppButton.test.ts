import { mount } from '@vue/test-utils'
import { expect, it, vi } from 'vitest'
import { h } from 'vue'
import AppButton from './AppButton.vue'

it.each([
  [false, 1],
  [true, 0],
])('while waiting (%s) sends its form %i times', async (loading, count) => {
  const send = vi.fn((event: Event) => event.preventDefault())
  const form = mount(() => h('form', { onSubmit: send }, h(AppButton, { submit: true, loading })), {
    attachTo: document.body,
  })
  form.get('button').element.click()
  expect(send).toHaveBeenCalledTimes(count)
  form.unmount()
})
