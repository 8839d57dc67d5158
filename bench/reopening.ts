import type { BrowserContext, Page } from 'playwright-core'
import { median } from './median'

const ROUNDS = 30
const DETAIL = '/pages/consume/novel-detail?releaseId=story-umbrella'
const CHAPTERS = '/api/v1/releases/story-umbrella/chapters'

/** From the tap on a story that was read just now to its text: while the service holds its chapters, against at once. */
export async function measureReopening(context: BrowserContext, app: string): Promise<number> {
  const page = await context.newPage()
  await page.goto(`${app}/#${DETAIL}`)
  await page.getByRole('button', { name: '开始阅读' }).waitFor()
  const faults = `${app}/dev/faults`
  await openStory(page)
  const times: Record<'atOnce' | 'slow', number[]> = { atOnce: [], slow: [] }
  for (let round = 0; round < ROUNDS; round += 1) {
    // The second measurement would always find the browser in another mood.
    for (const service of round % 2 ? (['slow', 'atOnce'] as const) : (['atOnce', 'slow'] as const)) {
      const delayMs = service === 'slow' ? 3000 : 0
      await page.request.post(faults, { data: { path: CHAPTERS, does: 'answer-late', delayMs } })
      times[service].push(await openStory(page))
      await page.request.delete(faults)
    }
  }
  await page.close()
  return median(times.slow) / median(times.atOnce)
}

/** And goes back to where it was opened. */
async function openStory(page: Page): Promise<number> {
  const tookMs = await page.evaluate(async () => {
    const read = [...document.querySelectorAll('button')].find(({ textContent }) => textContent.trim() === '开始阅读')
    const startedAt = performance.now()
    read?.click()
    const isThere = (): boolean => Boolean(document.querySelector('.reader-typeset p')?.getClientRects().length)
    while (!isThere()) await new Promise((resolve) => setTimeout(resolve))
    return performance.now() - startedAt
  })
  await page.goBack()
  await page.waitForFunction(() => !document.querySelector('.reader-typeset'))
  return tookMs
}
