/*
 * Runs one scenario for each thing that can cover a line, and once with nothing over it. Time is
 * faked, so the one-second wait can be stopped just short of its end and then started again.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { shallowRef } from 'vue'
import { closePageSetups, openPageSetup } from '../../tests/support/page-setup'
import { useLayer } from './layers'
import { messages } from './messages/message-state'
import { useReading } from './reading'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => {
  closePageSetups()
  messages.setDrawn(false)
  vi.useRealTimers()
})

const READ = ['a line']
/** What lies over a line, and goes again. */
const COVERS = ['nothing', 'a sheet', 'a question', 'another page'] as const

it.each(COVERS)('takes a line for read once it has stood for a second with nothing over it: %s', async (cover) => {
  const read: string[] = []
  const isOpen = shallowRef(false)
  const page = openPageSetup(() => {
    useLayer({ back: () => undefined, isShown: () => isOpen.value })
    useReading(
      () => 'a line',
      (line) => read.push(line),
    )
    return true
  })
  // This leaves 100 ms to go, so a cover that failed to stop the timer would show up in the next
  // check.
  vi.advanceTimersByTime(900)
  messages.setDrawn(true)
  if (cover === 'a sheet') isOpen.value = true
  if (cover === 'a question') void messages.showModal({ title: 'Really?' })
  if (cover === 'another page') page.hide()
  await vi.advanceTimersByTimeAsync(5000)
  expect(read).toEqual(cover === 'nothing' ? READ : [])
  isOpen.value = false
  messages.state.modals[0]?.answer('confirmed')
  page.show()
  // Uncovering starts a whole new second: 900 ms isn't enough, and the 200 ms after it are. The
  // uncovered line must not be told twice.
  await vi.advanceTimersByTimeAsync(900)
  expect(read).toEqual(cover === 'nothing' ? READ : [])
  await vi.advanceTimersByTimeAsync(200)
  expect(read).toEqual(READ)
})
