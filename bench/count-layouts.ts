import type { Page } from 'playwright-core'

/** How often the browser has laid something out since the page was opened. */
export async function countLayouts(page: Page): Promise<number> {
  const browser = await page.context().newCDPSession(page)
  await browser.send('Performance.enable')
  const { metrics } = await browser.send('Performance.getMetrics')
  return metrics.find(({ name }) => name === 'LayoutCount')?.value ?? Number.NaN
}
