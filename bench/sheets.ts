import type { BrowserContext } from 'playwright-core'
import { longestTaskWhile, tapButton } from './longest-task'
import { median } from './median'

const ROUNDS = 10

/** How long opening a sheet of the kit keeps the main thread busy at most, in milliseconds. */
export async function measureLongestTask(context: BrowserContext, kit: string, name: string): Promise<number> {
  const longest: number[] = []
  for (let round = 0; round < ROUNDS; round += 1) {
    const page = await context.newPage()
    await page.goto(kit)
    await page.getByRole('button', { name, exact: true }).waitFor()
    await page.waitForLoadState('networkidle')
    longest.push(await page.evaluate<number>(longestTaskWhile(tapButton(name), '[role=dialog]', 500)))
    await page.close()
  }
  return median(longest)
}
