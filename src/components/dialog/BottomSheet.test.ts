/*
 * Checks that a sheet ignores a tap 200 ms after it was mounted and asks to be dismissed at one
 * after 400 ms.
 */
import { mount } from '@vue/test-utils'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import BottomSheet from './BottomSheet.vue'

// Timers and promises stay real, so awaiting a trigger still works.
beforeEach(() => void vi.useFakeTimers({ toFake: ['performance'] }))
afterEach(() => void vi.useRealTimers())

it('stays when the tap that opened it was a double one, and closes at the next', async () => {
  const sheet = mount(BottomSheet)
  const tapEdge = async (): Promise<void> => {
    await sheet.trigger('pointerdown')
    await sheet.trigger('click')
  }
  vi.advanceTimersByTime(200)
  await tapEdge()
  expect(sheet.emitted('dismiss')).toBeUndefined()
  vi.advanceTimersByTime(200)
  await tapEdge()
  expect(sheet.emitted('dismiss')).toHaveLength(1)
  sheet.unmount()
})
