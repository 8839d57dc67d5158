import { mount } from '@vue/test-utils'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import AppStartupScreen from './AppStartupScreen.vue'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

const ACTION = '.onboarding__action'

async function pass(ms: number): Promise<void> {
  await vi.advanceTimersByTimeAsync(ms)
}

it('leads from the reels to the greeting, the tribute and the way into the app', async () => {
  const screen = mount(AppStartupScreen)
  await pass(5199)
  expect(screen.find('.onboarding').exists()).toBe(false)
  await pass(1)
  expect(screen.emitted('phase-change')).toEqual([['onboarding']])
  await pass(2700)
  expect(screen.find('.onboarding__tribute').classes()).toContain('is-shown')
  expect(screen.find(ACTION).exists()).toBe(false)
  await pass(2700)
  await screen.find(ACTION).trigger('click')
  expect(screen.emitted('complete')).toHaveLength(1)
  screen.unmount()
})

it('greets at once whoever taps the reels, and only once', async () => {
  const screen = mount(AppStartupScreen)
  await pass(1000)
  const prelude = screen.find('.prelude')
  await prelude.trigger('click')
  await prelude.trigger('click')
  await pass(5400)
  expect(screen.emitted('phase-change')).toHaveLength(1)
  expect(screen.find(ACTION).exists()).toBe(true)
  screen.unmount()
})

it('leaves nothing running behind', async () => {
  const screen = mount(AppStartupScreen)
  await screen.find('.prelude').trigger('click')
  screen.unmount()
  expect(vi.getTimerCount()).toBe(0)
})
