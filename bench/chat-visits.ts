/*
 * Starts a browser of its own, since readMemory adds up all its processes and other pages would
 * count too. It switches between two chats, reads the memory after five and after twenty changes,
 * and returns the second divided by the first.
 */
import { chromium, type LaunchOptions, type Page } from 'playwright-core'
import { readMemory } from './memory'

const CREATE = '[data-route="pages/create/create-entry"]'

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
    // Without this, garbage not yet collected would count as held memory.
    await devTools.send('HeapProfiler.collectGarbage')
    return readMemory(browser)
  }
  const after5 = await memoryAfter(5)
  // Fifteen more in the same page make twenty in all.
  const after20 = await memoryAfter(15)
  await browser.close()
  return after20 / after5
}

async function switchChat(page: Page, count: number): Promise<void> {
  await page.getByRole('button', { name: '打开采访列表' }).click()
  await page.getByText(count % 2 === 0 ? '《外婆的红伞》' : '《修伞铺里的人》').click()
  // The next round can open the list only once this one has gone.
  await page.getByText('采访列表', { exact: true }).waitFor({ state: 'detached' })
  await page.waitForLoadState('networkidle')
}
