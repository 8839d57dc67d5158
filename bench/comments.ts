import type { BrowserContext } from 'playwright-core'
import { median } from './median'
import { watchWork } from './watch-work'

const ROUNDS = 3

/** Runs in the page: down to the last row, faster than any finger, and without a pause. */
const SCROLL = `(async () => {
  const list = document.querySelector('.comment-scroller')
  if (list.scrollHeight < 50 * list.clientHeight) throw new Error('There are no thousand comments')
  const isAtEnd = () => list.scrollTop + list.clientHeight >= list.scrollHeight - 1
  for (let still = 0; still < 5; still = isAtEnd() ? still + 1 : 0) {
    list.scrollBy(0, 600)
    await new Promise((resolve) => setTimeout(resolve, 16))
  }
})()`

/** Puts a bare list in its place, which is as long and has as many rows. */
const LAY_BARE = `(() => {
  const list = document.querySelector('.comment-scroller')
  const bare = list.cloneNode(false)
  for (let row = 0; row < 1000; row += 1) {
    const words = bare.appendChild(document.createElement('p'))
    words.style.height = list.scrollHeight / 1000 + 'px'
    words.textContent = '最后那个回头，我等了整整一个冬天。'
  }
  list.replaceWith(bare)
})()`

/** What scrolling down the kit's list of a thousand comments takes the page, against a bare list of as many rows. */
export async function measureCommentScrolling(context: BrowserContext, kit: string): Promise<number> {
  const ratios: number[] = []
  for (let round = 0; round < ROUNDS; round += 1) {
    const page = await context.newPage()
    await page.goto(kit)
    await page.getByRole('button', { name: '一千条评论', exact: true }).click()
    await page.locator('.comment-scroller').waitFor()
    await page.waitForLoadState('networkidle')
    const readSeconds = await watchWork(page, 'TaskDuration')
    const measure = async (): Promise<number> => {
      const before = await readSeconds()
      await page.evaluate(SCROLL)
      return (await readSeconds()) - before
    }
    const comments = await measure()
    await page.evaluate(LAY_BARE)
    ratios.push(comments / (await measure()))
    await page.close()
  }
  return median(ratios)
}
