import type { BrowserContext, Page } from 'playwright-core'
import { VIDEO_PLAYS } from './shown-video'

const SWIPES = 30
const PAUSE_MS = 600

/** The time that all but the slowest twentieth of the frames stay under, in milliseconds. */
function measureFrames(page: Page, swipe: string): Promise<number> {
  return page.evaluate(`(async () => {
    const times = []
    let isOver = false
    const takeFrame = (last) =>
      requestAnimationFrame((now) => {
        times.push(now - last)
        if (!isOver) takeFrame(now)
      })
    takeFrame(performance.now())
    for (let index = 0; index < ${SWIPES}; index += 1) {
      ${swipe}
      await new Promise((resolve) => setTimeout(resolve, ${PAUSE_MS}))
    }
    isOver = true
    return [...times].sort((one, other) => one - other)[Math.floor(times.length * 0.95)]
  })()`)
}

/** How long frames take while a feed's cards are swiped, against those of a bare page that moves two videos. */
export async function measureSwiping(context: BrowserContext, feed: string, bare: string): Promise<number> {
  const page = await context.newPage()
  await page.goto(feed)
  await page.waitForFunction(VIDEO_PLAYS)
  const source: string = await page.evaluate(`document.querySelector('video').currentSrc`)
  const feedMs = await measureFrames(
    page,
    `document.body.dispatchEvent(new KeyboardEvent('keydown', { key: 'ArrowDown', bubbles: true }))`,
  )
  await page.goto(bare)
  await page.evaluate(`(() => {
    const video = '<video muted loop src="${source}" style="display: block; height: 100vh"></video>'
    document.body.innerHTML = '<div>' + video + video + '</div>'
    return document.querySelector('video').play()
  })()`)
  const bareMs = await measureFrames(
    page,
    `document.querySelector('div').animate({ transform: ['none', 'translateY(-50%)'] }, 500)`,
  )
  return feedMs / bareMs
}
