// Draws the poster that previews show, from the picture that the local back end makes of any evening:
//   node tools/run.mjs dev/artwork/premiere/sample-poster.ts
import { readFile, writeFile } from 'node:fs/promises'
import { chromium } from 'playwright-core'
import { postEventDemoFixture } from '../../../src/features/launch/post-event/post-event-sample'
import { drawPoster } from '../../../service/premieres/results/draw-poster'

/**
 * Fills the real poster drawing with the sample evening's figures and a film still, then has
 * Chromium turn the SVG into a WebP. The still and the result are given relative to the working
 * directory, so the script must run from the project's root.
 */
const still = await readFile('service/films/stills/sea-cover-2.jpg', 'base64')
const { dramaTitle, premiereDate, audienceCount, giftCount, topDanmaku } = postEventDemoFixture().poster
const poster = drawPoster(`data:image/jpeg;base64,${still}`, {
  title: dramaTitle ?? '',
  author: '林晚',
  date: premiereDate ?? '',
  audienceCount: audienceCount ?? 0,
  giftCount: giftCount ?? 0,
  danmaku: topDanmaku ?? [],
})

const browser = await chromium.launch({ executablePath: process.env.CHROMIUM ?? '/usr/bin/chromium' })
const page = await browser.newPage()
/**
 * Runs in the page and sees nothing but the SVG handed over as its argument.
 */
const picture = await page.evaluate(async (svg) => {
  const image = new Image()
  image.src = `data:image/svg+xml,${encodeURIComponent(svg)}`
  await image.decode()
  // The width is fixed and the height follows the drawing: 360 by 640 would become 720 by 1280.
  const canvas = Object.assign(document.createElement('canvas'), {
    width: 720,
    height: (720 / image.width) * image.height,
  })
  canvas.getContext('2d')?.drawImage(image, 0, 0, canvas.width, canvas.height)
  return canvas.toDataURL('image/webp', 0.8)
}, poster)
// What follows the comma of the data address is the picture in base64.
await writeFile('public/static/launch/premiere-poster-sample.webp', picture.split(',')[1] ?? '', 'base64')
await browser.close()
