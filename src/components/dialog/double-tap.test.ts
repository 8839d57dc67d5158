/*
 * Checks for both kinds of panel that a tap 200 ms after mounting doesn't dismiss them and one
 * after 400 ms does.
 */
import { mount } from '@vue/test-utils'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import BottomSheet from './BottomSheet.vue'
import CenterDialog from './CenterDialog.vue'

// Only the clock of performance is moved by hand; promises and timers stay real.
beforeEach(() => void vi.useFakeTimers({ toFake: ['performance'] }))
afterEach(() => void vi.useRealTimers())

it.each([
  ['a sheet', BottomSheet],
  ['a dialog', CenterDialog],
])('leaves %s there when the tap that opened it was a double one, and closes it at the next', async (_, Panel) => {
  const sheet = mount(Panel)
  const tapEdge = async (): Promise<void> => {
    await sheet.trigger('pointerdown')
    await sheet.trigger('click')
  }
  vi.advanceTimersByTime(200)
  await tapEdge()
  expect(sheet.emitted('dismiss')).toBeUndefined()
  vi.advanceTimersByTime(200)
  await tapEdge()
  // Exactly one, so the ignored tap isn't made up for later.
  expect(sheet.emitted('dismiss')).toHaveLength(1)
  sheet.unmount()
})
