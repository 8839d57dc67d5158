import type { BrowserContext, Page } from 'playwright-core'
import { longestTaskWhile, tapButton } from './longest-task'
import { median } from './median'

const ROUNDS = 7
const HELD_MS = 1000
/** Preparing the entry, reading the ticket and checking it in. */
const ANSWERS = 3

let evenings = 0

/** The premiere tab of somebody with a ticket that has to be checked: its premiere comes before those of all earlier rounds. */
async function openTab(context: BrowserContext, app: string): Promise<Page> {
  evenings += 1
  const headers = { 'content-type': 'application/json' }
  const body = JSON.stringify({ tickets: 'issued', inSeconds: 1800 - evenings * 60 })
  await fetch(`${app}/dev/premieres`, { method: 'POST', headers, body })
  const page = await context.newPage()
  await page.goto(`${app}/?as=chenmo#/pages/launch/conference`)
  // Where another premiere is being shown, the tab begins with that one.
  await page.getByText(/^待开始/).click()
  await page.getByRole('button', { name: '检票入场' }).waitFor()
  await page.waitForLoadState('networkidle')
  return page
}

const TAP_TICKET = tapButton('检票入场')

const WAY = `(async () => {
  const startedAt = performance.now()
  ${TAP_TICKET}
  while (!document.querySelector('[data-lobby-phase]')) await new Promise(requestAnimationFrame)
  return performance.now() - startedAt
})()`

/** From a tap on a ticket to the lobby's first picture, against the time for which its answers are held alone. */
export async function measureWayToLobby(context: BrowserContext, app: string): Promise<number> {
  const times: number[] = []
  for (let round = 0; round < ROUNDS; round += 1) {
    const page = await openTab(context, app)
    await page.route('**/api/v1/premieres/*/ticket**', async (route) => {
      await new Promise((resolve) => setTimeout(resolve, HELD_MS))
      await route.continue().catch(() => undefined)
    })
    times.push(await page.evaluate<number>(WAY))
    await page.close()
  }
  return median(times) / (ANSWERS * HELD_MS)
}

const LONGEST_TASK = longestTaskWhile(TAP_TICKET, '[data-lobby-phase]', 1500)

/** Runs in the page: nobody finds the place for the headphones, and their flat picture stays. */
function hideHeadphones(): void {
  const { querySelector } = Element.prototype
  Element.prototype.querySelector = function (this: Element, selector: string) {
    return selector.includes('lobby-headphones') ? null : querySelector.call(this, selector)
  }
}

/** The longest task while the lobby opens, with the headphones that turn against without them. */
export async function measureHeadphones(openContext: () => Promise<BrowserContext>, app: string): Promise<number> {
  const [plain, full] = [await openContext(), await openContext()]
  await plain.addInitScript(hideHeadphones)
  const tasks = new Map<BrowserContext, number[]>([
    [plain, []],
    [full, []],
  ])
  for (let round = 0; round < 2 * ROUNDS; round += 1) {
    const context = round % 2 === 0 ? plain : full
    const page = await openTab(context, app)
    tasks.get(context)?.push(await page.evaluate<number>(LONGEST_TASK))
    await page.close()
  }
  return median(tasks.get(full) ?? []) / median(tasks.get(plain) ?? [])
}
