/*
 * Checks where a toast ends up on a made-up screen. Strips given by tag and vertical range become
 * detached elements behind a replaced `elementsFromPoint`, and a predicate judges the resulting
 * top, not the shift.
 */
import { expect, it } from 'vitest'
import { findToastShift } from './toast-place'

type Strip = [tag: 'button' | 'img' | 'p' | 'nav' | 'dialog', from: number, to: number]

/** A screen of 800 px, on which these lie below each other, with a toast of 40 px in its middle. */
function place(strips: Strip[]): number {
  const things = strips.map(([tag, from, to]) => ({ element: document.createElement(tag), from, to }))
  for (const { element, from, to } of things) {
    // The selectors ask for the attribute, which a plain dialog element lacks.
    if (element.matches('dialog')) element.setAttribute('role', 'dialog')
    // Detached elements have no height, and 0 would make the film's 600 px button count as an
    // ordinary control.
    Object.defineProperty(element, 'clientHeight', { value: to - from })
  }
  document.elementsFromPoint = (_x, y) => things.filter(({ from, to }) => y >= from && y < to).map((one) => one.element)
  const top = 380
  return top + findToastShift(new DOMRect(90, top, 180, 40), new DOMRect(0, 0, 360, 800), 0)
}

// Rows lie 16 px apart from 76 on, and the toast is charged for four. With the button at 390, a
// top of 348 still reaches the row at 396, so 332 wins at 0.8 * 48 / 800 = 0.048.
it.each<[string, Strip[], (top: number) => boolean]>([
  ['stays where it was to be over a text', [['p', 0, 800]], (top) => top === 380],
  ['makes way for a button', [['button', 390, 440]], (top) => top + 40 <= 390],
  ['leaves the words of a dialog in sight', [['dialog', 250, 560]], (top) => top + 40 <= 250 || top >= 560],
  ['lies above a bar', [['nav', 400, 800]], (top) => top + 40 <= 400],
  ['lies below a portrait', [['img', 150, 420]], (top) => top >= 420 && top < 460],
  [
    'would rather hide a picture than a button',
    [
      ['img', 0, 300],
      ['button', 300, 550],
      ['button', 550, 800],
    ],
    (top) => top + 40 <= 300,
  ],
  [
    'lies on a film that can be tapped everywhere, not on its texts',
    [
      ['button', 0, 600],
      ['p', 600, 800],
    ],
    (top) => top === 380,
  ],
  ['stays where everything is a picture', [['img', 0, 800]], (top) => top === 380],
])('%s', (_, strips, isRight) => {
  expect(place(strips)).toSatisfy(isRight)
})
