import type { BrowserContext } from 'playwright-core'
import { FIRST_PAGE } from './first-page'

const ROUTE = '/pages/common/not-found'

/** What 180 more opened and closed pages leave behind in memory. */
export async function measureHeap(context: BrowserContext, app: string): Promise<number> {
  const page = await context.newPage()
  await page.goto(app)
  await page.waitForFunction(FIRST_PAGE)
  const devTools = await context.newCDPSession(page)
  const openAndClose = async (count: number): Promise<number> => {
    for (let index = 0; index < count; index += 1) {
      await page.evaluate(`location.hash = '#${ROUTE}?n=${index}'`)
      await page.waitForSelector(`.page[data-route="${ROUTE.slice(1)}"] > *`)
      await page.evaluate('history.back()')
      await page.waitForSelector(`[data-route="${ROUTE.slice(1)}"]`, { state: 'detached' })
    }
    await devTools.send('HeapProfiler.collectGarbage')
    return (await devTools.send('Runtime.getHeapUsage')).usedSize
  }
  const few = await openAndClose(20)
  const many = await openAndClose(180)
  if (process.env.VERBOSE) console.log(few, many)
  await page.close()
  return many / few
}
