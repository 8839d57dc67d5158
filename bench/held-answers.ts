import type { Page } from 'playwright-core'
import { median } from './median'

const ROUNDS = 7
const HELD_MS = 3000

/**
 * How many times as long something takes when every answer of the server comes three seconds late. The task runs in the
 * page and gives its milliseconds; `prepare` brings the page to where it can begin, before each.
 */
export async function compareHeldAnswers(
  page: Page,
  task: string,
  prepare: (round: number) => Promise<unknown>,
): Promise<number> {
  const [held, free]: [number[], number[]] = [[], []]
  for (let round = 0; round < 2 * ROUNDS; round += 1) {
    await prepare(round)
    const isHeld = round % 2 === 0
    await page.route('**/api/v1/**', async (route) => {
      if (isHeld) await new Promise((resolve) => setTimeout(resolve, HELD_MS))
      await route.continue().catch(() => undefined)
    })
    ;(isHeld ? held : free).push(await page.evaluate(task))
    await page.unrouteAll({ behavior: 'ignoreErrors' })
  }
  return median(held) / median(free)
}
