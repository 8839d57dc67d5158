import type { BrowserContext } from 'playwright-core'
import { compareHeldAnswers } from './held-answers'

/** Gives how long it takes from a tap on the tab to rows that can be read. */
const OPEN_TAB = `(async () => {
  const isSeen = (element) => element?.checkVisibility({ visibilityProperty: true })
  const tab = [...document.querySelectorAll('[data-tab-id="message"]')].find(isSeen)
  const startedAt = performance.now()
  tab.click()
  while (![...document.querySelectorAll('.hub-row')].some(isSeen)) await new Promise(requestAnimationFrame)
  return performance.now() - startedAt
})()`

/** How many times as long the messages take after a restart when every answer of the server comes three seconds late. */
export async function measureMessagesTab(context: BrowserContext, app: string): Promise<number> {
  const page = await context.newPage()
  const start = (query: string): Promise<unknown> =>
    page.goto(`${app}/?${query}#/pages/launch/conference`).then(() => page.waitForLoadState('networkidle'))
  await start('as=linwan')
  await page.evaluate(OPEN_TAB)
  await page.waitForLoadState('networkidle')
  const ratio = await compareHeldAnswers(page, OPEN_TAB, (round) => start(`round=${round}`))
  await page.close()
  return ratio
}
