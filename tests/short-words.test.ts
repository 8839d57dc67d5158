/*
 * Checks that a short message which stays on the screen moves out of the way of what opens beneath
 * or above it, and that it does so without needless jumps. Scripts in the page raise two failure
 * messages and a question through the messages module; the tests then measure how much of the
 * placed box is covered, or record its shifts. The messages must be placed before anything is
 * measured, and they last 60 seconds so that they outlive the steps.
 */
import type { Page } from 'playwright-core'
import { expect, it } from 'vitest'
import { developmentOrigin, openApp } from './support/app'

/** They stay as long as a slow machine may need. */
const FAIL_TWICE = `import('/src/platform/messages/index.ts').then(({ showToast }) => {
  for (const deed of ['点赞', '收藏']) showToast({ text: deed + '失败，请稍后重试', durationMs: 60000, isFailure: true })
})`
/**
 * The callback returns nothing, so the evaluation ends once the question is asked and doesn't wait
 * for its answer.
 */
const ASK = `import('/src/platform/messages/index.ts').then(({ showActionSheet }) => {
  void showActionSheet(['举报', '拉黑南瓜粥', '取消关注'])
})`

/** How many px of the box lie on these, or above the screen: on its clock. */
const hiddenBy = (page: Page, selector: string): Promise<number> =>
  page.evaluate((covered) => {
    // Without a placed box the answer is Infinity, so a poll for 0 goes on instead of passing on a
    // message that is gone.
    const box = document.querySelector('.toast--placed')?.getBoundingClientRect()
    if (!box) return Infinity
    const shares = Array.from(document.querySelectorAll(covered), (element) => {
      const { top, bottom } = element.getBoundingClientRect()
      // The shared height of the two: a box from 100 to 140 and a button from 130 to 170 give 140
      // - 130 = 10. Things apart give a negative number, which the maximum with 0 drops. Left and
      // right don't count.
      return Math.min(box.bottom, bottom) - Math.max(box.top, top)
    })
    // The top 24 px count as covered as well: a box that starts at 10 has 14 px hidden.
    return Math.round(Math.max(0, 24 - box.top, ...shares))
  }, selector)

/** Notes each place at which the box is seen from now on. */
const NOTE_PLACES = `(() => {
  const box = document.querySelector('.toast')
  const places = (window.places = [box.style.getPropertyValue('--shift')])
  new MutationObserver(() => places.push(box.style.getPropertyValue('--shift'))).observe(box, { attributeFilter: ['style'] })
})()`

it('makes way for a question, for the buttons of the next page, and for a text field with its keyboard', async () => {
  const { page } = await openApp({
    origin: developmentOrigin(),
    as: 'linwan',
    path: '/pages/launch/conference',
    pose: { keyboard: 'touch' },
    size: { width: 360, height: 640 },
  })
  // Several pages may hold a button of the same name, and a tap on more than one match would
  // throw.
  const tap = (name: string | RegExp) => page.getByRole('button', { name }).first().tap()
  const readShift = () => page.locator('.toast').getAttribute('style')
  await page.getByText(/^已预约/).waitFor()
  await page.evaluate(FAIL_TWICE)
  await page.locator('.toast--placed').waitFor()
  const before = await readShift()
  await page.evaluate(ASK)
  await page.getByRole('alertdialog').waitFor()
  await expect.poll(() => hiddenBy(page, '[role=alertdialog]')).toBe(0)
  await tap('取消')
  // Once the question is gone, the box has to be back at the very same style.
  await expect.poll(readShift).toBe(before)

  await page.evaluate(() => void (location.hash = '/pages/me/account-security'))
  await page.getByRole('button', { name: '更换手机号' }).waitFor()
  await expect.poll(() => hiddenBy(page, '[data-route="pages/me/account-security"] button')).toBe(0)

  await page.evaluate(() => void (location.hash = '/pages/consume/player?releaseId=drama-umbrella'))
  await tap(/^评论/)
  await expect.poll(() => hiddenBy(page, '[role=dialog]')).toBe(0)
  await tap('写评论')
  // The keyboard takes 300 of the 640 px, so the layer of the messages shrinks to 340. Measuring
  // sooner would judge the place from before the keyboard.
  await page.waitForFunction(() => document.querySelector('.message-layer')?.clientHeight === 340)
  await expect.poll(() => hiddenBy(page, '[role=dialog][aria-label=写评论]')).toBe(0)
})

it('moves at most once when a page closes', async () => {
  const { page } = await openApp({
    origin: developmentOrigin(),
    as: 'linwan',
    path: '/pages/launch/conference',
    size: { width: 360, height: 640 },
  })
  await page.getByText(/^已预约/).waitFor()
  await page.evaluate(() => void (location.hash = '/pages/me/settings'))
  await page.locator('[data-route="pages/me/settings"] button').first().waitFor()
  await page.evaluate(FAIL_TWICE)
  await page.locator('.toast--placed').waitFor()
  // Lets the box come to rest, as a late shift from its arrival would be noted as a move.
  await page.waitForTimeout(600)
  await page.evaluate(NOTE_PLACES)
  await page.goBack()
  await page.locator('[data-route="pages/me/settings"]').waitFor({ state: 'detached' })
  await page.waitForTimeout(1000)
  // The first entry is the place at the start, so two entries mean one noted change. The second
  // before this leaves time for a further one to show up.
  expect(await page.evaluate('window.places')).toHaveLength(2)
})
