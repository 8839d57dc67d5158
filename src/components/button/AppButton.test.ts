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

it.each([
  ['says what is under way', '正在支付…', [true, false]],
  ['shows dots without such words', undefined, [false, true]],
])('while waiting %s', async (_name, waitLabel, shown) => {
  const button = mount(AppButton, { props: { waitLabel }, slots: { default: '立即支付' } })
  const read = (): boolean[] => [button.text().includes('正在支付…'), button.find('.app-button__dots').exists()]
  expect(read()).toEqual([false, false])
  await button.setProps({ loading: true })
  expect(read()).toEqual(shown)
})
