import { mount } from '@vue/test-utils'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { defineComponent, h, toHandlers } from 'vue'
import { useKeyboardRecovery } from './use-keyboard-recovery'

let reportHeight: (height: number) => void = () => undefined
beforeEach(() => {
  vi.useFakeTimers()
  // Keeps the composable's listener, so that a case can report a keyboard height itself.
  const onHeight = (listener: typeof reportHeight) => {
    reportHeight = listener
    return () => undefined
  }
  // Set before the mount, because the keyboard module is looked up once, during setup.
  window.tavloShell = { ready: Promise.resolve(), modules: { keyboard: { onHeight, hide: () => undefined } } }
})
afterEach(() => {
  vi.useRealTimers()
  delete window.tavloShell
})

it.each<[what: string, act: (field: HTMLElement) => void, losses: number]>([
  ['no keyboard comes', () => undefined, 1],
  ['one comes', () => reportHeight(300), 0],
  [
    'a word is put together on a keyboard with a wire',
    (field) => field.dispatchEvent(new Event('compositionstart')),
    0,
  ],
  ['another field was wanted', (field) => field.blur(), 1],
])('gives a tapped field the focus anew only when it has to: %s', (_what, act, losses) => {
  const blurred = vi.fn()
  const Field = defineComponent(() => {
    const listeners = toHandlers(useKeyboardRecovery())
    return () => h('input', listeners)
  })
  const view = mount(Field, { attachTo: document.body })
  const field = view.get('input').element
  field.addEventListener('blur', blurred)
  field.focus()
  field.click()
  // For the blurred field, the one loss is the case's own blur; recovery must not add a second.
  act(field)
  // Longer than the default delay of 320 ms.
  vi.advanceTimersByTime(400)
  expect(blurred).toHaveBeenCalledTimes(losses)
  view.unmount()
})
