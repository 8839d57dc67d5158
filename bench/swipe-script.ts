import type { Browser } from 'playwright-core'
import { WELCOMED_TODAY } from './first-page'
import { VIDEO_PLAYS } from './shown-video'

const SWIPES = 25
/** Until the card is in its place and its video has begun. */
const SWIPE_MS = 600

/** What the browser calls its runs of script, with all that they lead to. */
const SCRIPTS = ['TimerFire', 'EventDispatch', 'FireAnimationFrame']

interface TraceEvent {
  name: string
  /** How long the thread itself worked, in µs. */
  tdur?: number
}

/** Repeats the works of the feed's first page until there are so many cards. */
const lengthenFeed = (count: number): string => `{
  const send = window.fetch
  window.fetch = async (...request) => {
    const reply = await send(...request)
    if (!String(request[0]).includes('/api/v1/feed?')) return reply
    const { data } = await reply.json()
    const works = data.items.filter(({ itemType }) => itemType === 'content')
    const items = Array.from({ length: ${count} }, (_, index) => {
      const { feedItemId, releaseId, publicContentCard, ...work } = works[index % works.length]
      const own = { feedItemId: feedItemId + ':' + index, releaseId: releaseId + '-' + index }
      const card = { ...publicContentCard, releaseId: own.releaseId }
      const place = { originalIndex: index, contentOrdinal: index + 1, danmakuTimeline: null, videoDanmaku: null }
      return { ...work, ...own, ...place, publicContentCard: card }
    })
    return Response.json({ data: { ...data, items, total: items.length, nextCursor: null } })
  }
}`

async function measureScriptOf(browser: Browser, feed: string, count: number): Promise<number> {
  // A storage of its own: the feed begins with the cards that it had last.
  const context = await browser.newContext({ viewport: { width: 390, height: 844 } })
  await context.addInitScript(WELCOMED_TODAY)
  await context.addInitScript(lengthenFeed(count))
  const page = await context.newPage()
  await page.goto(feed)
  await page.waitForFunction(VIDEO_PLAYS)
  await browser.startTracing(page, { categories: ['devtools.timeline'] })
  for (let swipe = 0; swipe < SWIPES; swipe += 1) {
    await page.keyboard.press('ArrowDown')
    await page.waitForTimeout(SWIPE_MS)
  }
  const trace = JSON.parse((await browser.stopTracing()).toString()) as { traceEvents: TraceEvent[] }
  const scripts = trace.traceEvents.filter(({ name }) => SCRIPTS.includes(name))
  await context.close()
  // The processor's time, which other programs don't lengthen.
  return scripts.reduce((sum, { tdur = 0 }) => sum + tdur, 0) / 1000 / SWIPES
}

/** How long the script of a swipe takes in a feed of three hundred cards, against one of ten. */
export async function measureSwipeScript(browser: Browser, feed: string): Promise<number> {
  const fewMs = await measureScriptOf(browser, feed, 10)
  const manyMs = await measureScriptOf(browser, feed, 300)
  return manyMs / fewMs
}
