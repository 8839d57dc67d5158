import type { BrowserContext, Page } from 'playwright-core'
import { FIRST_PAGE } from './first-page'
import { median } from './median'

const ROUNDS = 15
const STAGE = '.asset-stage .candidate img'
const LIST = '/pages/create/my-stories?tab=promos'

interface ToldProductions {
  data: { productions: { workId: string; title: string }[] }
}

/** How many times as long a production with forty assets takes to open as one with four. */
export async function measurePromoOpening(context: BrowserContext, app: string): Promise<number> {
  const page = await context.newPage()
  await page.goto(`${app}/?as=linwan`)
  await page.waitForFunction(FIRST_PAGE)
  const few = await beginProduction(page, app, 'story-umbrella', 4)
  const many = await beginProduction(page, app, 'story-bookshop', 40)
  await page.goto(`${app}/?begin=list#${LIST}`)
  const times = new Map([few, many].map((title) => [title, [] as number[]]))
  for (let round = 0; round <= ROUNDS; round += 1) {
    for (const title of round % 2 ? [few, many] : [many, few]) {
      const tookMs = await open(page, title)
      // The first time the code comes too.
      if (round > 0) times.get(title)?.push(tookMs)
    }
  }
  await page.close()
  return median(times.get(many) ?? []) / median(times.get(few) ?? [])
}

/** Gives its title. */
async function beginProduction(page: Page, app: string, workId: string, thingCount: number): Promise<string> {
  const tools = `${app}/dev/promos`
  await page.request.post(tools, { data: { pace: 0, hasRoles: false, thingCount, initialPoints: null } })
  await page.goto(`${app}/?begin=${workId}#/pages/trailer/promo-creation?workId=${workId}&novelVersionId=${workId}-v1`)
  await page.getByRole('button', { name: '生宣发视频' }).click()
  await page.locator(STAGE).first().waitFor()
  const told = (await (await page.request.get(tools)).json()) as ToldProductions
  return told.data.productions.find((one) => one.workId === workId)?.title ?? ''
}

/** From the tap on its card to the first picture that can be chosen. Then it is left again. */
async function open(page: Page, title: string): Promise<number> {
  const card = page.locator('article', { hasText: title }).getByRole('button', { name: '继续创作' }).first()
  const tookMs: number = await card.evaluate(async (button, stage) => {
    const startedAt = performance.now()
    ;(button as HTMLElement).click()
    const isThere = (): boolean =>
      [...document.querySelectorAll<HTMLImageElement>(stage)].some((picture) => picture.complete && picture.naturalWidth)
    while (!isThere()) await new Promise(requestAnimationFrame)
    return performance.now() - startedAt
  }, STAGE)
  await page.getByRole('button', { name: '退出宣发视频创作' }).click()
  await page.getByRole('button', { name: '直接退出' }).click()
  await page.locator('.asset-stage').waitFor({ state: 'detached' })
  return tookMs
}
