import { expect, it } from 'vitest'
import { focusedTextField } from './keyboard'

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
