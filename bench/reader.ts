import type { BrowserContext, Page } from 'playwright-core'
import { countLayouts } from './count-layouts'
import { createFinger } from '../tests/support/finger'

const ROUNDS = 25
const SHORT = 0
const LONG = 1

/** How long it takes until a chapter of 20,000 characters stands in pages, against its text in a bare element with columns. */
export async function measureChapterLayout(context: BrowserContext, reader: string): Promise<number> {
  const page = await openReader(context, reader)
  // The fastest of many: other work of the machine only adds to it.
  let [readerMs, bareMs] = [Infinity, Infinity]
  for (let round = 0; round < ROUNDS; round += 1) {
    await openChapter(page, SHORT)
    readerMs = Math.min(readerMs, await openChapter(page, LONG))
    bareMs = Math.min(bareMs, await page.evaluate(layOutBare))
  }
  await page.close()
  return readerMs / bareMs
}

async function openReader(context: BrowserContext, reader: string): Promise<Page> {
  const page = await context.newPage()
  await page.goto(`${reader}?readingMode=paged&chapter=2`)
  await page.waitForFunction(() => window.readerProbe?.events.length > 0)
  // Until then it takes no touches.
  await page.waitForSelector('.page-stack:not(.is-changing)')
  return page
}

/** From the wish to the report that the text has come to rest. */
function openChapter(page: Page, chapter: number): Promise<number> {
  return page.evaluate(async (wanted) => {
    const { state, events } = window.readerProbe
    events.length = 0
    const startedAt = performance.now()
    Object.assign(state, { chapter: wanted, ratio: 0 })
    const { port1, port2 } = new MessageChannel()
    await new Promise<void>((resolve) => {
      port1.onmessage = () => (events.length > 0 ? resolve() : port2.postMessage(null))
      port2.postMessage(null)
    })
    port1.close()
    return performance.now() - startedAt
  }, chapter)
}

function layOutBare(): number {
  const typeset = document.querySelector('.reader-typeset')
  if (!typeset) throw new Error('There is no text')
  const texts = [...typeset.children].map(({ textContent }) => textContent)
  const { width, height } = typeset.getBoundingClientRect()
  // It looks like the reader's text: justified lines take the browser longer in any case.
  const { font, letterSpacing, textAlign } = getComputedStyle(typeset)
  // As many pages as the reader has.
  const marginBottom = getComputedStyle(typeset.children[1] ?? typeset).marginBottom
  const startedAt = performance.now()
  const bare = document.createElement('div')
  bare.style.cssText = `position: fixed; width: ${width}px; height: ${height}px; columns: ${width}px; column-fill: auto`
  Object.assign(bare.style, { font, letterSpacing, textAlign })
  for (const text of texts) {
    const paragraph = bare.appendChild(document.createElement('p'))
    paragraph.textContent = text
    paragraph.style.marginBottom = marginBottom
  }
  document.body.append(bare)
  const isLaidOut = bare.scrollWidth > width
  const tookMs = performance.now() - startedAt
  bare.remove()
  return isLaidOut ? tookMs : Number.NaN
}

/** How often the browser lays something out while a page is dragged and turned. */
export async function measureTurnLayouts(context: BrowserContext, reader: string): Promise<number> {
  const page = await openReader(context, reader)
  const finger = await createFinger(page)
  const before = await countLayouts(page)
  await finger.swipe({ from: 300, to: 100 })
  await page.waitForFunction(() => window.readerProbe.events.length > 2)
  const layouts = (await countLayouts(page)) - before
  await page.close()
  return layouts
}
