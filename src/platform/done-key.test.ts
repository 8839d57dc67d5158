/*
 * Presses Enter in a focused field and takes lost focus as the sign that the keyboard was closed.
 */
import { afterEach, expect, it } from 'vitest'
import { obeyDoneKey } from './done-key'

// Registered once: the listener sits on the document, so replacing the body between tests doesn't
// remove it.
obeyDoneKey()
afterEach(() => document.body.replaceChildren())

it.each([
  ['closes the keyboard', '<input enterkeyhint="done">', {}, false],
  ['keeps it while a word is being put together', '<input enterkeyhint="done">', { isComposing: true }, true],
  ['keeps it for the key that has just ended a word', '<input enterkeyhint="done">', { keyCode: 229 }, true],
  ['keeps it where the key says something else', '<input enterkeyhint="next">', {}, true],
  ['leaves it to a form what becomes of it', '<form><input enterkeyhint="done"></form>', {}, true],
])('%s', (_name, html, event, staysOpen) => {
  document.body.innerHTML = html
  const field = document.querySelector('input')!
  field.focus()
  // It must bubble, or the listener on the document wouldn't hear it.
  field.dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter', bubbles: true, ...event }))
  expect(document.activeElement === field).toBe(staysOpen)
})
