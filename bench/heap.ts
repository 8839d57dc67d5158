import type { BrowserContext } from 'playwright-core'
import { FIRST_PAGE } from './first-page'

const ROUTE = 'pages/common/not-found'

// The loop runs inside the page: what a test tool keeps for each of its calls would count as well.
const OPEN_AND_CLOSE = `async (count) => {
  const isOpen = () => !!document.querySelector('.page[data-route="${ROUTE}"] > *')
  const until = async (wanted) => { while (isOpen() !== wanted) await new Promise(requestAnimationFrame) }
  for (let index = 0; index < count; index += 1) {
    location.hash = '#/${ROUTE}?n=' + index
    await until(true)
    history.back()
    await until(false)
  }
}`

/** How many times as much script memory is in use after 200 opened and closed pages as after 20. */
export async function measureHeap(context: BrowserContext, app: string): Promise<number> {
  const page = await context.newPage()
  await page.goto(app)
  await page.waitForFunction(FIRST_PAGE)
  const devTools = await context.newCDPSession(page)
  const heapAfter = async (count: number): Promise<number> => {
    await page.evaluate(`(${OPEN_AND_CLOSE})(${count})`)
    await devTools.send('HeapProfiler.collectGarbage')
    return (await devTools.send('Runtime.getHeapUsage')).usedSize
  }
  const heapAfter20 = await heapAfter(20)
  const heapAfter200 = await heapAfter(180)
  await page.close()
  return heapAfter200 / heapAfter20
}
