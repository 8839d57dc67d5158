/*
 * Focuses fields in the document and presses a button beside one, to check which types count as
 * text fields and that a press costs neither the focus nor an unfinished word.
 */
import { expect, it } from 'vitest'
import { createApp, h, ref, vModelText, withDirectives } from 'vue'
import { focusedTextField, keepKeyboard } from './keyboard'

it.each([
  ['text', true],
  ['search', true],
  ['range', false],
  ['checkbox', false],
])('knows whether a field of the type "%s" takes the keyboard', (type, takesKeyboard) => {
  const field = Object.assign(document.createElement('input'), { type })
  document.body.append(field)
  field.focus()
  expect(focusedTextField() === field).toBe(takesKeyboard)
  field.remove()
})

it('gives a button the word that is still being put together', () => {
  const text = ref('')
  const page = document.createElement('div')
  document.body.append(page)
  const app = createApp(() => [
    withDirectives(h('input', { 'onUpdate:modelValue': (typed: string) => (text.value = typed) }), [
      [vModelText, text.value],
    ]),
    h('button', { onMousedown: keepKeyboard }),
  ])
  app.mount(page)
  const field = page.querySelector('input')!
  field.focus()
  // From here on `v-model` passes over `input` events, so the one below leaves `text` empty. Only
  // the `change` that `keepKeyboard` sends ends the composition and brings '雨夜' into it.
  field.dispatchEvent(new Event('compositionstart'))
  field.value = '雨夜'
  field.dispatchEvent(new Event('input'))
  page.querySelector('button')!.dispatchEvent(new MouseEvent('mousedown', { bubbles: true, cancelable: true }))
  expect(text.value).toBe('雨夜')
  expect(focusedTextField()).toBe(field)
  app.unmount()
  page.remove()
})
