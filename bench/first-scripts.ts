import { gzipSync } from 'node:zlib'
import type { BrowserContext } from 'playwright-core'
import { FIRST_PAGE } from './first-page'

/** The size of all scripts that a browser loads until the first page stands, or something else is there; compressed. */
export async function measureFirstScripts(
  context: BrowserContext,
  origin: string,
  isThere = FIRST_PAGE,
): Promise<number> {
  const page = await context.newPage()
  const sizes: Promise<number>[] = []
  page.on('response', (response) => {
    const { pathname } = new URL(response.url())
    // The posed phone is no part of the app.
    const isAppScript = pathname.endsWith('.js') && !pathname.startsWith('/dev/')
    if (isAppScript) sizes.push(response.body().then((body) => gzipSync(body, { level: 9 }).length))
  })
  await page.goto(origin)
  await page.waitForFunction(isThere)
  const total = (await Promise.all(sizes)).reduce((sum, size) => sum + size, 0)
  await page.close()
  return total / 1024
}
