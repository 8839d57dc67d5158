import { gzipSync } from 'node:zlib'
import type { BrowserContext, Request } from 'playwright-core'
import { FIRST_PAGE } from './first-page'

/** Notes when the first picture of a video is there, by the clock that also tells when a script was asked for. */
const WATCH = `addEventListener('loadeddata', ({ timeStamp }) => (window.firstVideoAt ??= timeStamp), true)`

/** What the app fetches a second or more after its start comes after the first picture, also where that is slow to come. */
const PATIENCE = `
  const set = window.setTimeout
  window.setTimeout = (action, ms, ...rest) => set(action, ms >= 1000 ? ms * 20 : ms, ...rest)`

const WHEN = {
  page: `(${FIRST_PAGE}) && performance.now()`,
  video: `window.firstVideoAt`,
}

/** The size of all scripts that a browser asks for until the first page stands, or the first video shows a picture; compressed. */
export const measureFirstScripts = (
  context: BrowserContext,
  origin: string,
  until: keyof typeof WHEN,
): Promise<number> => measureScripts(context, origin, WHEN[until])

/** The same for any address, until this text gives a time in the page. */
export async function measureScripts(context: BrowserContext, address: string, until: string): Promise<number> {
  const page = await context.newPage()
  await page.addInitScript(WATCH)
  await page.addInitScript(PATIENCE)
  const scripts: Request[] = []
  page.on('request', (request) => {
    const { pathname } = new URL(request.url())
    // The posed phone is no part of the app.
    if (pathname.endsWith('.js') && !pathname.startsWith('/dev/')) scripts.push(request)
  })
  await page.goto(address)
  const endedAt = await (await page.waitForFunction(until)).jsonValue()
  const sizes = await Promise.all(
    scripts.map(async (request) => {
      const response = await request.response()
      if (!response) throw new Error(`${request.url()} did not come`)
      await response.finished()
      return { url: request.url(), size: gzipSync(await response.body(), { level: 9 }).length }
    }),
  )
  const asked = await page.evaluate(
    (time) =>
      performance
        .getEntriesByType('resource')
        .filter(({ startTime }) => startTime <= time)
        .map(({ name }) => name),
    Number(endedAt),
  )
  await page.close()
  return sizes.reduce((sum, { url, size }) => (asked.includes(url) ? sum + size : sum), 0) / 1024
}
