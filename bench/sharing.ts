import type { BrowserContext } from 'playwright-core'
import { compareHeldAnswers } from './held-answers'

const DRAMA = '/pages/consume/drama-detail?releaseId=drama-umbrella'

/** Gives how long it takes from a tap on "share" until the panel stands still: its first frame comes too soon to compare. */
const SHARE = `(async () => {
  const startedAt = performance.now()
  document.querySelector('.page:not([inert]) [aria-label="分享"]').click()
  while (!document.querySelector('[role=dialog] button')) await new Promise((resolve) => setTimeout(resolve))
  const nextFrame = () => new Promise(requestAnimationFrame)
  const isMoving = () => document.getAnimations().some(({ effect }) => effect.getComputedTiming().endTime < 1000)
  // It begins to move after its first frame.
  await nextFrame()
  do await nextFrame()
  while (isMoving())
  return performance.now() - startedAt
})()`

/** How many times as long the share panel takes to open when every answer of the server comes three seconds late. */
export async function measureSharing(context: BrowserContext, app: string): Promise<number> {
  const page = await context.newPage()
  await page.goto(`${app}/?as=linwan#${DRAMA}`)
  await page.getByRole('button', { name: '开始播放' }).waitFor()
  await page.evaluate(SHARE)
  const ratio = await compareHeldAnswers(page, SHARE, async () => {
    await page.keyboard.press('Escape')
    await page.locator('[role=dialog]').waitFor({ state: 'detached' })
  })
  await page.close()
  return ratio
}
