/*
 * Checks the feed's cards on an iOS phone: a preview can be paused and resumed by keyboard with a
 * visible ring, and the danmaku layer starts below the tabs.
 */
import { expect, it } from 'vitest'
import { openFeed, waitForSecond, WATCHED } from './support/watching'

it('pauses a preview with the keyboard, and shows where the keys go', async () => {
  const { page } = await openFeed({ phone: 'ios' })
  await waitForSecond(page, 0)
  const isPaused = () => page.locator(WATCHED).evaluate((video: HTMLVideoElement) => video.paused)
  const focused = () => page.evaluate(() => document.activeElement?.getAttribute('aria-label'))
  // Stops after 30 presses, so a button that can't be reached makes the check of the ring fail
  // instead of looping on.
  for (let step = 0; step < 30 && (await focused()) !== '暂停播放'; step += 1) await page.keyboard.press('Tab')
  const ring = await page.evaluate(() => {
    const { outlineStyle, outlineColor, outlineOffset } = getComputedStyle(document.activeElement ?? document.body)
    // Outside the card it would be cut off.
    return [outlineStyle, outlineColor, Number.parseFloat(outlineOffset) < 0]
  })
  expect(ring).toEqual(['solid', 'rgb(255, 255, 255)', true])
  await page.keyboard.press('Space')
  await expect.poll(isPaused).toBe(true)
  // A second press right after the first counts as the same one.
  await page.waitForTimeout(600)
  await page.keyboard.press('Enter')
  await expect.poll(isPaused).toBe(false)
})

it('lets danmaku fly below the tabs of the feed', async () => {
  const { page } = await openFeed({ phone: 'ios' })
  await page.locator('.danmaku-layer').waitFor({ state: 'attached' })
  const [danmaku, tabs] = [
    await page.locator('.danmaku-layer').boundingBox(),
    await page.locator('.home-bar').boundingBox(),
  ]
  // With tabs at 44 and 40 high, the layer must start below 84. Tabs without a box give NaN, which
  // nothing exceeds, so the check fails then.
  expect(danmaku?.y).toBeGreaterThan((tabs?.y ?? NaN) + (tabs?.height ?? NaN))
})
