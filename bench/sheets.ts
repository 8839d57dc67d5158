import type { BrowserContext } from 'playwright-core'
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
    // Messages come as fast as the thread is free; the longest wait between two is the longest task.
    longest.push(
      await page.evaluate(`new Promise((resolve) => {
        const { port1, port2 } = new MessageChannel()
        const start = performance.now()
        let [last, longest] = [start, 0]
        port1.onmessage = () => {
          const now = performance.now()
          longest = Math.max(longest, now - last)
          last = now
          if (now - start < 500) port2.postMessage(0)
          else resolve(document.querySelector('[role=dialog]') ? longest : Infinity)
        }
        port2.postMessage(0)
        const buttons = [...document.querySelectorAll('button')]
        setTimeout(() => buttons.find((button) => button.textContent.trim() === '${name}').click(), 50)
      })`),
    )
    await page.close()
  }
  return median(longest)
}
