import type { BrowserContext } from 'playwright-core'
import { compareHeldAnswers } from './held-answers'

const SEARCH = `/pages/consume/search?q=${encodeURIComponent('苏野')}`

/** From the tap on somebody who was found to their name and works. */
const OPEN = `(async () => {
  const startedAt = performance.now()
  document.querySelector('[aria-label="查看苏野的主页"]').click()
  const isThere = (part) => document.querySelector(part)?.getClientRects().length > 0
  while (!isThere('.profile__name') || !isThere('.tile')) await new Promise((resolve) => setTimeout(resolve))
  return performance.now() - startedAt
})()`

/** How many times as long a profile takes that was read ahead when every answer of the server comes three seconds late. */
export async function measureProfile(context: BrowserContext, app: string): Promise<number> {
  const page = await context.newPage()
  const ratio = await compareHeldAnswers(page, OPEN, async (round) => {
    // A new page knows nobody, so it reads them anew.
    await page.goto(`${app}/?as=linwan&round=${round}#${SEARCH}`)
    const profile = page.waitForResponse(/\/profiles\/[\w-]{36}$/)
    await page.getByRole('tab', { name: '用户' }).click()
    await (await profile).finished()
    await page.locator('.page-stack:not(.is-changing)').waitFor()
  })
  await page.close()
  return ratio
}
