import type { BrowserContext } from 'playwright-core'
import { FIRST_PAGE } from './first-page'
import { median } from './median'

const ROUNDS = 25
const ROUTE = '/pages/common/not-found'

/** How many times as long as a bare swap of components it takes to open a page whose code is there already. */
export async function measureOpening(context: BrowserContext, app: string, bare: string): Promise<number> {
  const [inApp, inBare] = [await context.newPage(), await context.newPage()]
  await inApp.goto(app)
  await inApp.waitForFunction(FIRST_PAGE)
  await inBare.goto(bare)
  // Both go by the address, which is how a page can be opened from outside.
  const open = `(hash, isOpen) => new Promise((resolve) => {
    const startedAt = performance.now()
    const look = () => isOpen() && (changes.disconnect(), resolve(performance.now() - startedAt))
    const changes = new MutationObserver(look)
    changes.observe(document.body, { subtree: true, childList: true, attributes: true })
    location.hash = hash
  })`
  const ratios: number[] = []
  for (let round = 1; round <= ROUNDS; round += 1) {
    const pageMs: number = await inApp.evaluate(
      `(${open})('#${ROUTE}?n=${round}', () => document.querySelector('.page:not([inert])[data-route="${ROUTE.slice(1)}"] > *'))`,
    )
    await inApp.evaluate('history.back()')
    await inApp.waitForFunction(`!document.querySelector('[data-route="${ROUTE.slice(1)}"]')`)
    const swapMs: number = await inBare.evaluate(
      `(${open})('#${round}', () => document.querySelector('h1').textContent === '第 ${round} 页')`,
    )
    ratios.push(pageMs / swapMs)
  }
  await Promise.all([inApp.close(), inBare.close()])
  return median(ratios)
}
