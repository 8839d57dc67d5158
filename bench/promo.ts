import { chromium, type BrowserContext, type LaunchOptions, type Page } from 'playwright-core'
import { FIRST_PAGE } from './first-page'
import { median } from './median'
import { readMemory } from './memory'

const ROUNDS = 9
/** So many there are at least for each asset. */
const CANDIDATES = 2
const STAGE = '.asset-stage .library-tile img'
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
  const times = new Map([few, many].map((title) => [title, [] as number[]]))
  for (let round = 0; round <= ROUNDS; round += 1) {
    for (const title of round % 2 ? [few, many] : [many, few]) {
      await page.goto(`${app}/?round=${round}-${title}#${LIST}`)
      const tookMs = await open(page, title)
      // The first time the browser doesn't have the code yet.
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

/** From the tap on its card to the first picture that can be chosen. */
async function open(page: Page, title: string): Promise<number> {
  const card = page.locator('article', { hasText: title }).getByRole('button', { name: '继续创作' }).first()
  return card.evaluate(async (button, stage) => {
    const startedAt = performance.now()
    ;(button as HTMLElement).click()
    const isThere = (): boolean =>
      [...document.querySelectorAll<HTMLImageElement>(stage)].some(
        (picture) => picture.complete && picture.naturalWidth,
      )
    while (!isThere()) await new Promise(requestAnimationFrame)
    return performance.now() - startedAt
  }, STAGE)
}

/** How many times as much memory the browser holds after sixty pictures of candidates were opened as after ten. */
export async function measurePromoPictures(options: LaunchOptions, app: string): Promise<number> {
  const browser = await chromium.launch(options)
  const page = await browser.newPage({ viewport: { width: 390, height: 844 } })
  const devTools = await page.context().newCDPSession(page)
  await page.goto(`${app}/?as=linwan`)
  await page.waitForFunction(FIRST_PAGE)
  await beginProduction(page, app, 'story-bookshop', 40)
  const memoryAfter = async (pictures: number): Promise<number> => {
    for (let count = 0; count < pictures; count += CANDIDATES) await lookAtAsset(page)
    await page.waitForTimeout(1000)
    await devTools.send('HeapProfiler.collectGarbage')
    return readMemory(browser)
  }
  const after10 = await memoryAfter(10)
  const after60 = await memoryAfter(50)
  await browser.close()
  return after60 / after10
}

/** Opens each candidate, takes the last one, and goes on to the next asset. */
async function lookAtAsset(page: Page): Promise<void> {
  const named = (name: string) => page.getByRole('button', { name, exact: true })
  for (let place = 1; place <= CANDIDATES; place += 1) {
    await page.locator('.asset-stage .library-tile').nth(place).click()
    await page.locator('.sheet .picture__open:enabled').waitFor()
    await named(place < CANDIDATES ? '关闭弹窗' : '确认使用').click()
    await page.locator('.sheet').waitFor({ state: 'detached' })
  }
  await named('下一步').click()
}
