import type { BrowserContext } from 'playwright-core'
import { median } from './median'

const ROUNDS = 10

/** How long scrolling down the kit's list of a thousand comments keeps the main thread busy at most, in milliseconds. */
export async function measureCommentScrolling(context: BrowserContext, kit: string): Promise<number> {
  const longest: number[] = []
  for (let round = 0; round < ROUNDS; round += 1) {
    const page = await context.newPage()
    await page.goto(kit)
    await page.getByRole('button', { name: '一千条评论', exact: true }).click()
    await page.locator('.comment-scroller').waitFor()
    await page.waitForLoadState('networkidle')
    // Messages come as fast as the thread is free; the longest wait between two is the longest task.
    longest.push(
      await page.evaluate(`(async () => {
        const list = document.querySelector('.comment-scroller')
        const { port1, port2 } = new MessageChannel()
        let [last, longest] = [performance.now(), 0]
        port1.onmessage = () => {
          const now = performance.now()
          longest = Math.max(longest, now - last)
          last = now
          port2.postMessage(0)
        }
        port2.postMessage(0)
        // Faster than any finger, and without a pause.
        const isAtEnd = () => list.scrollTop + list.clientHeight >= list.scrollHeight - 1
        for (let still = 0; still < 5; still = isAtEnd() ? still + 1 : 0) {
          list.scrollBy(0, 600)
          await new Promise((resolve) => setTimeout(resolve, 16))
        }
        port1.close()
        return list.scrollHeight > 50 * list.clientHeight ? longest : Infinity
      })()`),
    )
    await page.close()
  }
  return median(longest)
}
