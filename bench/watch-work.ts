import type { Page } from 'playwright-core'

/** How long the page has done certain things, in seconds of the processor's time, which other programs don't lengthen. */
export async function watchWork(page: Page, ...names: string[]): Promise<() => Promise<number>> {
  const devTools = await page.context().newCDPSession(page)
  await devTools.send('Performance.enable', { timeDomain: 'threadTicks' })
  return async () => {
    const { metrics } = await devTools.send('Performance.getMetrics')
    return metrics.reduce((sum, { name, value }) => sum + (names.includes(name) ? value : 0), 0)
  }
}
