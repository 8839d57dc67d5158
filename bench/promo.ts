import { chromium, type BrowserContext, type LaunchOptions, type Page } from 'playwright-core'
import { FIRST_PAGE } from './first-page'
import { median } from './median'
import { readMemory } from './memory'

const ROUNDS = 15
const STORIES = ['story-umbrella', 'story-bookshop']
const STAGE = '.asset-stage .candidate img'

/** How many times as long a production with forty assets takes to open as one with four. */
export async function measurePromoOpening(context: BrowserContext, app: string): Promise<number> {
  const page = await context.newPage()
  await page.goto(`${app}/?as=linwan#/pages/common/not-found`)
  await page.waitForFunction(FIRST_PAGE)
  const [few = '', many = ''] = await beginProductions(page, app, [4, 40])
  const times = { few: [] as number[], many: [] as number[] }
  for (let round = 0; round <= ROUNDS; round += 1) {
    const [fewMs, manyMs] = round % 2 ? [await open(page, few), await open(page, many)] : []
    const [laterManyMs, laterFewMs] = round % 2 ? [] : [await open(page, many), await open(page, few)]
    // The first time the code comes too.
    if (round === 0) continue
    times.few.push(fewMs ?? laterFewMs ?? Number.NaN)
    times.many.push(manyMs ?? laterManyMs ?? Number.NaN)
  }
  await page.close()
  return median(times.many) / median(times.few)
}

/** Gives the address of each. */
async function beginProductions(page: Page, app: string, thingCounts: readonly number[]): Promise<string[]> {
  const addresses: string[] = []
  for (const [index, thingCount] of thingCounts.entries()) {
    await page.request.post(`${app}/dev/promos`, { data: { pace: 0, hasRoles: false, thingCount, initialPoints: null } })
    const story = STORIES[index] ?? ''
    await page.goto(`${app}/?begin=${index}#/pages/trailer/promo-creation?workId=${story}&novelVersionId=${story}-v1`)
    await page.getByRole('button', { name: '生宣发视频' }).click()
    await page.locator(STAGE).first().waitFor()
    const told = (await (await page.request.get(`${app}/dev/promos`)).json()) as { data: { productions: { workId: string; page: string }[] } }
    addresses.push(told.data.productions.find(({ workId }) => workId === story)?.page ?? '')
  }
  await page.goto(`${app}/?begin=all#/pages/common/not-found`)
  await page.waitForFunction(FIRST_PAGE)
  return addresses
}

/** From the wish for it to the first picture that can be chosen. Then it is left again. */
async function open(page: Page, address: string): Promise<number> {
  const tookMs: number = await page.evaluate(`(async () => {
    const startedAt = performance.now()
    location.hash = ${JSON.stringify(address)}
    const isThere = () => [...document.querySelectorAll('${STAGE}')].some((picture) => picture.complete && picture.naturalWidth)
    while (!isThere()) await new Promise(requestAnimationFrame)
    return performance.now() - startedAt
  })()`)
  await page.getByRole('button', { name: '退出宣发视频创作' }).click()
  await page.getByRole('button', { name: '直接退出' }).click()
  await page.locator('.asset-stage').waitFor({ state: 'detached' })
  return tookMs
}
