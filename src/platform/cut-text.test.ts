/*
 * Checks when the notice about cut text appears, by sending made-up input events to a real field
 * and reading the toasts. Such events don't change the field, so each text shows it as the handler
 * would find it: before the change for plain input, after the browser's cut for a composed word.
 * The listeners sit on the document and are registered once for all tests.
 */
import { afterEach, expect, it } from 'vitest'
import { tellOfCutTexts } from './cut-text'
import { messages } from './messages/message-state'

tellOfCutTexts()
afterEach(() => {
  document.body.replaceChildren()
  messages.hideToast()
})

const NOTICE = '最多 6 个字，多出来的没有写进去'

/** A field in which "[" and "]" stand around what is selected. */
function openField(html: string, text: string): HTMLInputElement | HTMLTextAreaElement {
  document.body.innerHTML = html
  const field = document.querySelector<HTMLInputElement>('input, textarea')!
  field.value = text.replace(/[[\]]/g, '')
  // The closing bracket moves back by one because the opening one is gone: in "一[二三四]五六" they
  // stand at 1 and 5, which selects 1 to 4.
  field.setSelectionRange(text.indexOf('['), text.indexOf(']') - 1)
  return field
}

// Room is the limit less the text plus the selection. The last row has room for 3 units, but "四五😀"
// takes 4, so half of the emoji is lost.
it.each([
  ['a letter in a full field', '一二三四五六[]', '七', false],
  ['an emoji of several parts in a full field', '一二三四五六[]', '❤️', false],
  ['a speech that fits', '一二[]', '三四五六', false],
  ['a speech that doesn’t fit', '一二[]', '三四五六七', true],
  ['a speech in a full field', '一二三四五六[]', '七八', true],
  ['what fits in the place of the selected words', '一[二三四]五六', '七八九', false],
  ['what is longer than the selected words', '一[二三四]五六', '七八九十', true],
  ['only the end of a copied line', '一二[]', '三四五六\n', false],
  ['copied lines that end with two characters, and with one in a field', '一二[]', '三\r\n四五', false],
  ['an emoji that finds half of its room', '一二三[]', '四五😀', true],
])('tells of %s: %s + %j', (_what, text, data, isTold) => {
  const field = openField('<textarea maxlength="6">', text)
  field.dispatchEvent(new InputEvent('beforeinput', { data, bubbles: true }))
  expect(messages.state.toasts.map((toast) => toast.text)).toEqual(isTold ? [NOTICE] : [])
})

it.each([
  ['a word that fits', '一二三四喜欢[]', '喜欢', false],
  ['a word of which half was written', '一二三四五喜[]', '喜欢', true],
  ['a word without any room', '一二三四五六[]', '喜欢', true],
  ['a single character without room', '一二三四五六[]', '我', false],
  ['an old word that was only tapped into', '一二三喜[]欢六', '喜欢', false],
  ['a word that was left by a tap elsewhere', '一[]二三四喜欢', '喜欢', false],
])('says once a word is put together whether it was cut: %s', (_what, text, data, isTold) => {
  const field = openField('<input maxlength="6">', text)
  // Letters of an unfinished word would overflow the field, yet must not raise the notice.
  for (const letters of ['x', 'xihuan'])
    field.dispatchEvent(new InputEvent('beforeinput', { data: letters, isComposing: true, bubbles: true }))
  expect(messages.state.toasts).toEqual([])
  // A plain Event has no data of its own, so the finished word is attached to it.
  field.dispatchEvent(Object.assign(new Event('compositionend', { bubbles: true }), { data }))
  expect(messages.state.toasts.map((toast) => toast.text)).toEqual(isTold ? [NOTICE] : [])
})

it('is silent where nothing may be written', () => {
  const field = openField('<input maxlength="6">', '一二三四五六[]')
  // The field's listener runs before the one on the document, which then sees that the input was
  // refused.
  field.addEventListener('beforeinput', (event) => event.preventDefault())
  field.dispatchEvent(new InputEvent('beforeinput', { data: '七八', bubbles: true, cancelable: true }))
  expect(messages.state.toasts).toEqual([])
})
