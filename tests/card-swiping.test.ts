/*
 * Drags a card with a simulated finger that starts on a button, and checks three things: the card
 * keeps pace with the finger, a long swipe moves on by one card, and the button under the finger
 * isn't tapped by it.
 */
import { expect, it } from 'vitest'
import { developmentOrigin, openContext } from './support/app'
import { createFinger } from './support/finger'

it('moves the cards with the finger, one at a time, also from a button', async () => {
  const origin = developmentOrigin()
  const page = await (await openContext()).newPage()
  await page.goto(`${origin}/dev/kit/phone.html?section=video-pager`)
  // A page that is just opening takes no touches.
  await page.waitForSelector('.page-stack:not(.is-changing)')
  const section = page.locator('#video-pager')
  const pager = section.locator('.video-card-pager')
  await pager.scrollIntoViewIfNeeded()
  /** Cards follow the finger with the next frame. */
  const topOf = (index: number) =>
    section.locator(`[data-index="${index}"]`).evaluate(async (card) => {
      // The callback runs before its frame is painted, so the second one comes when the first
      // frame is done.
      for (let frame = 0; frame < 2; frame += 1) await new Promise(requestAnimationFrame)
      return card.getBoundingClientRect().top
    })
  const restTop = await topOf(0)
  const tapButton = section.locator('.card-frame:not([inert]) button')
  const button = await tapButton.boundingBox()
  if (!button) throw new Error('There is no button')
  const finger = await createFinger(page)
  const [x, y] = [button.x + 20, button.y + 20]

  await finger.put(x, y)
  await finger.slide(x, y, y - 150)
  // Measured only after 150 pixels, so that whatever the start of a swipe swallows doesn't count.
  // From y - 150 to y - 250 the card must then rise by 100, give or take half a pixel.
  const before = await topOf(0)
  await finger.slide(x, y - 150, y - 250)
  expect(before - (await topOf(0))).toBeCloseTo(100, 0)
  await finger.lift()
  await expect.poll(() => section.locator('output').textContent()).toBe('停在 2')
  // Neither has the page scrolled, nor the button been tapped.
  expect(await topOf(1)).toBeCloseTo(restTop, 0)
  expect(await tapButton.textContent()).toBe('点按 0')
  await tapButton.tap()
  expect(await tapButton.textContent()).toBe('点按 1')
})
