import type { BrowserContext } from 'playwright-core'
import { median } from './median'
import { controlNetwork } from './network'
import { SHOWN_VIDEO, VIDEO_PLAYS } from './shown-video'

const ROUNDS = 10

export interface FeedFigures {
  /**
   * From the request for the page to the first frame of its first video, against a bare page that takes the same road:
   * document, script, feed, video. So the time that the browser and the network take for each step counts on both sides.
   */
  start: number
  /** From a tap on the card to the first frame of its episode: got ready while the preview played, against at once. */
  openEpisode: number
}

export async function measureFeed(context: BrowserContext, app: string, bare: string): Promise<FeedFigures> {
  const [starts, openings]: [number[], number[]] = [[], []]
  const page = await context.newPage()
  await page.goto(app)
  await page.waitForFunction(VIDEO_PLAYS)
  const setNetwork = await controlNetwork(page)
  await setNetwork('limited')
  const openEpisode = (): Promise<number> =>
    page.evaluate(`(() => {
      document.querySelector('.card-frame:not([inert]) .card-texts__watch').click()
      return timeUntilShown(() => findWatched('player'))
    })()`)
  const startFeed = async (): Promise<number> => {
    await page.goto(bare)
    await page.goto(app, { waitUntil: 'commit' })
    return page.evaluate(`(() => {
      ${SHOWN_VIDEO}
      Object.assign(window, { timeUntilShown, findWatched })
      return timeUntilShown(() => findWatched('home')).then(() => performance.now())
    })()`)
  }
  for (let round = 0; round < ROUNDS; round += 1) {
    await startFeed()
    const atOnceMs = await openEpisode()
    const startMs = await startFeed()
    const address: string = await page.evaluate(`findWatched('home').currentSrc`)
    await page.waitForResponse(/\/playback-descriptor$/)
    openings.push((await openEpisode()) / atOnceMs)
    await page.goto(bare, { waitUntil: 'commit' })
    const bareMs: number = await page.evaluate(`(() => {
      ${SHOWN_VIDEO}
      const whenDrawn = (task) =>
        document.querySelector('.page') ? task() : requestAnimationFrame(() => whenDrawn(task))
      const play = () => {
        const video = Object.assign(document.createElement('video'), { muted: true, autoplay: true, src: '${address}&bare' })
        document.body.append(video)
        return timeUntilShown(() => video).then(() => performance.now())
      }
      return new Promise(whenDrawn)
        .then(() => fetch('/api/v1/feed?limit=5&feed_type=recommend'))
        .then((reply) => reply.json())
        .then(play)
    })()`)
    starts.push(startMs / bareMs)
  }
  await setNetwork('free')
  return { start: median(starts), openEpisode: median(openings) }
}
