import type { BrowserContext, Page } from 'playwright-core'
import { median } from './median'
import { watchWork } from './watch-work'

const DANMAKU = '[data-route="pages/launch/conference-room"] .danmaku-layer'
/** Danmaku have left the screen by then, and everything that was sent has been heard. */
const SETTLED_MS = 22_000
const SECONDS_OF_FILM = 600
const ROUNDS = 5
/** They only fill the screen with danmaku, and take less work than those that come after. */
const FIRST_ROUNDS = 2

interface Evening {
  page: Page
  /** `{ earlierEvents: 200 }`: what `/dev/premieres` can change. */
  change(order: object): Promise<unknown>
}

const callPremieres = async (app: string, order: object): Promise<{ premiereId: string }> => {
  const headers = { 'content-type': 'application/json' }
  const response = await fetch(`${app}/dev/premieres`, { method: 'POST', headers, body: JSON.stringify(order) })
  return ((await response.json()) as { data: { premiereId: string } }).data
}

/** Somebody comes into the room while the film runs. */
async function joinEvening(
  context: BrowserContext,
  app: string,
  earlierEvents: number,
  order: object = {},
): Promise<Evening> {
  const { premiereId } = await callPremieres(app, { inSeconds: -30 })
  const change = (order: object) => callPremieres(app, { premiereId, ...order })
  await change({ growSeconds: SECONDS_OF_FILM, earlierEvents, ...order })
  const page = await context.newPage()
  await page.goto(`${app}/?as=chenmo#/pages/launch/conference-room?premiereId=${premiereId}&role=viewer`)
  await page.waitForSelector(DANMAKU, { state: 'attached' })
  return { page, change }
}

/** The time that all but the slowest twentieth of the frames stay under, in milliseconds. */
const measureFrames = (page: Page): Promise<number> =>
  page.evaluate(`(async () => {
    const times = []
    let last = performance.now()
    for (const endMs = last + 10_000; last < endMs; ) {
      const now = await new Promise(requestAnimationFrame)
      times.push(now - last)
      last = now
    }
    return times.sort((one, other) => one - other)[Math.floor(times.length * 0.95)]
  })()`)

/** How long frames take while an audience sends 20 things a second, against those of the film alone. */
export async function measureLivelyFilm(context: BrowserContext, app: string): Promise<number> {
  const { page, change } = await joinEvening(context, app, 0)
  await page.waitForTimeout(3000)
  const aloneMs = await measureFrames(page)
  await change({ eventsPerSecond: 20 })
  await page.waitForTimeout(8000)
  const livelyMs = await measureFrames(page)
  await change({ eventsPerSecond: 0 })
  return livelyMs / aloneMs
}

async function measureEvents(context: BrowserContext, app: string, earlierEvents: number): Promise<number> {
  const { page, change } = await joinEvening(context, app, earlierEvents)
  const readSeconds = await watchWork(page, 'TaskDuration')
  await page.waitForTimeout(SETTLED_MS)
  const times: number[] = []
  for (let round = 0; round < ROUNDS; round += 1) {
    const before = await readSeconds()
    await change({ earlierEvents: 200 })
    await page.waitForTimeout(6000)
    times.push((await readSeconds()) - before)
  }
  await page.close()
  return median(times.slice(FIRST_ROUNDS))
}

/** How long the page works while 200 events come after 5,000 others, against after 50. */
export async function measureLateEvents(context: BrowserContext, app: string): Promise<number> {
  const few = await measureEvents(context, app, 50)
  return (await measureEvents(context, app, 5000)) / few
}

/** How much script memory is in use after 5,000 events, against after 500. */
export async function measureEveningHeap(context: BrowserContext, app: string): Promise<number> {
  const { page, change } = await joinEvening(context, app, 500)
  const devTools = await context.newCDPSession(page)
  const readHeap = async (): Promise<number> => {
    await page.waitForTimeout(SETTLED_MS)
    await devTools.send('HeapProfiler.collectGarbage')
    return (await devTools.send('Runtime.getHeapUsage')).usedSize
  }
  const after500 = await readHeap()
  await change({ earlierEvents: 4500 })
  return (await readHeap()) / after500
}

/** How many seconds after the film's first picture somebody who comes 5,000 events late sees what is being said now. */
export async function measureLateGuest(context: BrowserContext, app: string): Promise<number> {
  const { page } = await joinEvening(context, app, 5000, { eventsPerSecond: 20 })
  const shownAtMs = Date.now()
  // Older ones are never shown.
  await page.waitForSelector(`${DANMAKU} .danmaku`, { state: 'attached' })
  return (Date.now() - shownAtMs) / 1000
}
