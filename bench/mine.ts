import type { BrowserContext, Page } from 'playwright-core'
import { median } from './median'
import { watchWork } from './watch-work'

const ROUNDS = 7

/** Repeats somebody's stories until there are so many. */
const lengthenStories = (count: number): string => `{
  const send = window.fetch
  window.fetch = async (...request) => {
    const reply = await send(...request)
    if (!String(request[0]).includes('/api/v1/creator/mine-stories')) return reply
    const { data } = await reply.json()
    const items = Array.from({ length: ${count} }, (_, place) => {
      const story = data.items[place % data.items.length]
      return { ...story, assetId: story.assetId + '-' + place }
    })
    return Response.json({ data: { ...data, items, nextCursor: null } })
  }
}`

async function openStories(context: BrowserContext, app: string, count: number): Promise<Page> {
  const page = await context.newPage()
  await page.addInitScript(lengthenStories(count))
  await page.goto(`${app}/?as=sangyu#/pages/me/mine-home`)
  await page.waitForFunction(`document.querySelectorAll('.work-row').length === ${count}`)
  await page.waitForLoadState('networkidle')
  return page
}

/** Two hundred steps up and down the first screens of the list. */
const SCROLL = `(async () => {
  const scroller = document.querySelector('.work-row').closest('.lumo-scroll-body')
  for (let step = 0; step < 200; step += 1) {
    scroller.scrollTop = 200 + ((step * 60) % 2000)
    await new Promise(requestAnimationFrame)
  }
})()`

async function measureScrollScript(context: BrowserContext, app: string, count: number): Promise<number> {
  const page = await openStories(context, app, count)
  const readSeconds = await watchWork(page, 'ScriptDuration')
  // By then all covers have been found.
  await page.evaluate(SCROLL)
  const times: number[] = []
  for (let round = 0; round < ROUNDS; round += 1) {
    const before = await readSeconds()
    await page.evaluate(SCROLL)
    times.push((await readSeconds()) - before)
  }
  await page.close()
  return median(times)
}

/** How long the script of 200 scroll events takes among two hundred stories, against twenty. */
export async function measureMineScrolling(open: () => Promise<BrowserContext>, app: string): Promise<number> {
  // A storage of its own: the app shows the works that it had last.
  const few = await measureScrollScript(await open(), app, 20)
  return (await measureScrollScript(await open(), app, 200)) / few
}

/** Puts the same cards on the page once more, until they have been painted. */
const DRAW_AGAIN = `(async () => {
  const list = document.querySelector('.work-row').parentElement
  const copy = list.cloneNode(true)
  list.replaceWith(copy)
  for (let frame = 0; frame < 3; frame += 1) await new Promise(requestAnimationFrame)
  copy.replaceWith(list)
})()`

/** How long the first layout of two hundred stories takes, against a list that lays out also what nobody sees. */
export async function measureMineLayout(context: BrowserContext, app: string): Promise<number> {
  const page = await openStories(context, app, 200)
  const readSeconds = await watchWork(page, 'LayoutDuration', 'RecalcStyleDuration')
  const measure = async (): Promise<number> => {
    const times: number[] = []
    for (let round = 0; round < ROUNDS; round += 1) {
      const before = await readSeconds()
      await page.evaluate(DRAW_AGAIN)
      times.push((await readSeconds()) - before)
    }
    return median(times)
  }
  const asItIs = await measure()
  await page.addStyleTag({ content: '.work-row { content-visibility: visible !important }' })
  const whole = await measure()
  await page.close()
  return asItIs / whole
}
