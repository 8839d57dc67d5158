/*
 * Takes the connection away while a lazy part is loading and checks that the part appears by
 * itself once it is back. Fake timers step through the waits between attempts, and a flag decides
 * whether the loader throws or delivers.
 */
import { mount } from '@vue/test-utils'
import { h } from 'vue'
import { afterEach, expect, it, vi } from 'vitest'
import { loadInSilence } from '@/platform/late-code'
import { messages } from '@/platform/messages/message-state'
import { lazyComponent } from './lazy-component'

afterEach(() => {
  messages.setDrawn(false)
  vi.useRealTimers()
})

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
  // Longer than the 1500 ms before a retry, so another attempt falls within it.
  await vi.advanceTimersByTimeAsync(2000)
  expect(view.text()).toBe('评论')
  view.unmount()
})

it('asks nobody in a browser for what comes by itself, and brings it once the connection is back', async () => {
  vi.useFakeTimers()
  // Outside the phone a loader that rejects is given up at once, so `loadInSilence` has to stay
  // pending until the script comes.
  vi.stubGlobal('__PHONE__', false)
  messages.setDrawn(true)
  let isConnected = false
  async function load() {
    if (!isConnected) throw new TypeError('Failed to fetch dynamically imported module')
    return { default: { render: () => '我想看' } }
  }
  const Rail = lazyComponent(() => loadInSilence(load))
  const view = mount(() => h('main', h(Rail)))
  await vi.advanceTimersByTimeAsync(10_000)
  expect(messages.state.modals).toEqual([])
  isConnected = true
  await vi.advanceTimersByTimeAsync(2000)
  expect(view.text()).toBe('我想看')
  view.unmount()
})
