import { mount } from '@vue/test-utils'
import { h } from 'vue'
import { afterEach, expect, it, vi } from 'vitest'
import { lazyComponent } from './lazy-component'

afterEach(() => void vi.useRealTimers())

it('shows what was asked for once the connection is back', async () => {
  vi.useFakeTimers()
  let isConnected = false
  const Sheet = lazyComponent(async () => {
    if (!isConnected) throw new TypeError('Failed to fetch dynamically imported module')
    return { default: { render: () => '评论' } }
  })
  const view = mount(() => h('main', h(Sheet)))
  await vi.advanceTimersByTimeAsync(10_000)
  expect(view.text()).toBe('')
  isConnected = true
  await vi.advanceTimersByTimeAsync(2000)
  expect(view.text()).toBe('评论')
  view.unmount()
})
