import type { BrowserContext } from 'playwright-core'
import { FIRST_PAGE } from './first-page'
import { median } from './median'

const ROUNDS = 25

/** From the request for the page until its first page is painted; how many times as long as a bare Vue page takes. */
export async function measureStart(context: BrowserContext, app: string, bare: string): Promise<number> {
  const page = await context.newPage()
  const start = async (url: string, isShown: string): Promise<number> => {
    await page.goto('about:blank')
    await page.goto(url, { waitUntil: 'commit' })
    return page.evaluate(`new Promise((resolve) => {
      const look = () => (${isShown} ? requestAnimationFrame(() => resolve(performance.now())) : requestAnimationFrame(look))
      look()
    })`)
  }
  const ratios: number[] = []
  for (let round = 0; round < ROUNDS; round += 1) {
    const appMs = await start(app, FIRST_PAGE)
    ratios.push(appMs / (await start(bare, `!!document.querySelector('.page')`)))
  }
  await page.close()
  return median(ratios)
}
