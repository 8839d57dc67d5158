/*
 * Exercises focus handling in a small DOM: a button within a step, beside a text field.
 * `followFocus` listens on the document for the whole run, while the body is rebuilt for each
 * test. Where a change to the DOM should move the focus, the test first awaits a resolved promise,
 * because the mutation observer answers in a microtask.
 */
import { afterEach, beforeAll, beforeEach, expect, it } from 'vitest'
import { lastControl } from './last-control'
import { followFocus } from './page-focus'

const find = <Kind extends HTMLElement>(selector: string) => document.querySelector<Kind>(selector)!

beforeAll(followFocus)
beforeEach(() => {
  document.body.innerHTML = `
    <main class="page"><div id="step"><button>接受邀请</button></div><input /></main>`
})
afterEach(() => {
  document.body.innerHTML = ''
})

/** As on an iPhone, which gives no focus to a button. */
const tap = (element: HTMLElement) => element.dispatchEvent(new MouseEvent('click', { bubbles: true }))

it('knows the button that was tapped, and no text field that was left', () => {
  find('input').focus()
  expect(lastControl()).toBe(find('input'))
  find('input').blur()
  expect(lastControl()).toBeUndefined()
  tap(find('button'))
  expect(lastControl()).toBe(find('button'))
})

it('leaves the focus to what has replaced a button, unless it is elsewhere', async () => {
  tap(find('button'))
  find('#step').innerHTML = '<button>上传素材</button>'
  await Promise.resolve()
  expect(document.activeElement).toBe(find('#step'))
  tap(find('button'))
  // This makes the input the last control, so the step is no longer watched when it is emptied.
  find('input').focus()
  find('#step').innerHTML = ''
  await Promise.resolve()
  expect(document.activeElement).toBe(find('input'))
})

it('leads into what was opened over a list, and back to its row', async () => {
  find('.page').innerHTML = '<ul><li><button id="row">积分</button></li></ul>'
  find('#row').focus()
  find('ul').style.display = 'none'
  find('.page').insertAdjacentHTML('beforeend', '<article><button id="back">返回</button></article>')
  await Promise.resolve()
  expect(document.activeElement).toBe(find('.page'))
  find('#back').focus()
  find('article').remove()
  // Both changes come before the observer's microtask. The removal of the article sets it off, and
  // by then the row, which has been waiting since its list was hidden, can be used again.
  find('ul').style.display = ''
  await Promise.resolve()
  expect(document.activeElement).toBe(find('#row'))
})

it('keeps the place of a button that is off for a while', async () => {
  const button = find<HTMLButtonElement>('button')
  button.focus()
  // The step is the nearest element around the button that can still be used. The button itself
  // waits until it is enabled.
  button.disabled = true
  await Promise.resolve()
  expect(document.activeElement).toBe(find('#step'))
  button.disabled = false
  await Promise.resolve()
  expect(document.activeElement).toBe(button)
})

it('frames the focus for keys, not for fingers, also when they type', () => {
  const isFramed = () => !document.documentElement.classList.contains('is-touched')
  const press = (element: HTMLElement, key: string) =>
    element.dispatchEvent(new KeyboardEvent('keydown', { key, bubbles: true }))
  const touch = () => document.dispatchEvent(new PointerEvent('pointerdown', { pointerType: 'touch' }))
  touch()
  press(find('input'), 'Enter')
  expect(isFramed()).toBe(false)
  // Enter in a text field counts as typing, whereas Tab brings the frame back even there.
  press(find('input'), 'Tab')
  expect(isFramed()).toBe(true)
  touch()
  press(find('button'), 'ArrowDown')
  expect(isFramed()).toBe(true)
})
