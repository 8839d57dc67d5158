import type { BrowserContext } from 'playwright-core'
import { compareHeldAnswers } from './held-answers'

interface SeenTab {
  tab: 'create' | 'message' | 'me'
  as: string
  /** What can be read there. */
  rows: string
}

/**
 * How many times as long a tab takes after a restart when every answer of the server comes three seconds late: from the tap to
 * rows that can be read.
 */
export async function measureTabOpening(
  context: BrowserContext,
  app: string,
  { tab, as, rows }: SeenTab,
): Promise<number> {
  const page = await context.newPage()
  const start = async (query: string): Promise<void> => {
    await page.goto(`${app}/?${query}#/pages/launch/conference`)
    await page.waitForLoadState('networkidle')
    await page.locator(`[data-tab-id="${tab}"]:visible`).first().waitFor()
  }
  const openTab = `(async () => {
    const isSeen = (element) => element.checkVisibility({ visibilityProperty: true })
    const tab = [...document.querySelectorAll('[data-tab-id="${tab}"]')].find(isSeen)
    const startedAt = performance.now()
    tab.click()
    while (![...document.querySelectorAll('${rows}')].some(isSeen)) await new Promise(requestAnimationFrame)
    return performance.now() - startedAt
  })()`
  await start(`as=${as}`)
  await page.evaluate(openTab)
  await page.waitForLoadState('networkidle')
  // The phone notes what it has read right after it is shown. Nobody leaves within those few milliseconds.
  await page.waitForTimeout(1000)
  const ratio = await compareHeldAnswers(page, openTab, (round) => start(`round=${round}`))
  await page.close()
  return ratio
}
