/*
 * Checks captured facts against an object that changes between the looks, including a capture used
 * as a fact of another.
 */
import { expect, it } from 'vitest'
import { whileSame } from './while-same'

it('holds as long as every fact is as it was, and never for one that was false', () => {
  const page = { story: 'a1', isShown: true }
  const isSameStory = whileSame(() => page.story)
  const isSameVisit = whileSame(isSameStory, () => page.isShown)
  page.isShown = false
  // Captured while the page is hidden, so it stays false even after `isShown` turns true again
  // below.
  const beganHidden = whileSame(() => page.isShown)
  expect([isSameStory(), isSameVisit(), beganHidden()]).toEqual([true, false, false])
  page.isShown = true
  expect([isSameVisit(), beganHidden()]).toEqual([true, false])
  page.story = 'a2'
  expect([isSameStory(), isSameVisit()]).toEqual([false, false])
})
