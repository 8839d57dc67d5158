import { chromium, type BrowserContext, type LaunchOptions, type Page } from 'playwright-core'
import { compareHeldAnswers } from './held-answers'
import { readMemory } from './memory'

const CREATE = '[data-route="pages/create/create-entry"]'

/** Gives how long it takes from a tap on the tab to words that can be read. */
const OPEN_TAB = `(async () => {
  const isSeen = (element) => element?.checkVisibility({ visibilityProperty: true })
  const tab = [...document.querySelectorAll('[data-tab-id="create"]')].find(isSeen)
  const startedAt = performance.now()
  tab.click()
  while (!isSeen([...document.querySelectorAll('${CREATE} .chat-row')].at(-1))) await new Promise(requestAnimationFrame)
  return performance.now() - startedAt
})()`

/** How many times as long a known chat takes to open when every answer of the server comes three seconds late. */
export async function measureChatOpening(context: BrowserContext, app: string): Promise<number> {
  const page = await context.newPage()
  const start = (query: string): Promise<unknown> =>
    page.goto(`${app}/?${query}#/pages/launch/conference`).then(() => page.waitForLoadState('networkidle'))
  await start('as=linwan')
  await page.evaluate(OPEN_TAB)
  // The phone notes a chat right after it is shown. Nobody leaves within those few milliseconds.
  await page.waitForTimeout(1000)
  const ratio = await compareHeldAnswers(page, OPEN_TAB, (round) => start(`round=${round}`))
  await page.close()
  return ratio
}

/** How many times as much memory the browser holds after twenty changes of chat as after five. */
export async function measureChatSwitching(options: LaunchOptions, app: string): Promise<number> {
  const browser = await chromium.launch(options)
  const page = await browser.newPage({ viewport: { width: 390, height: 844 } })
  const devTools = await page.context().newCDPSession(page)
  await page.goto(`${app}/?as=linwan#/pages/create/create-entry`)
  await page.locator(`${CREATE} .chat-row`).last().waitFor()
  const memoryAfter = async (switches: number): Promise<number> => {
    for (let count = 0; count < switches; count += 1) await switchChat(page, count)
    await page.waitForTimeout(1000)
    await devTools.send('HeapProfiler.collectGarbage')
    return readMemory(browser)
  }
  const after5 = await memoryAfter(5)
  const after20 = await memoryAfter(15)
  await browser.close()
  return after20 / after5
}

async function switchChat(page: Page, count: number): Promise<void> {
  await page.getByRole('button', { name: '打开采访列表' }).click()
  await page.getByText(count % 2 === 0 ? '《外婆的红伞》' : '《修伞铺里的人》').click()
  await page.getByText('采访列表', { exact: true }).waitFor({ state: 'detached' })
  await page.waitForLoadState('networkidle')
}
