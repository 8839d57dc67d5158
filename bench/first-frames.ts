import type { BrowserContext } from 'playwright-core'
import { median } from './median'
import { controlNetwork } from './network'
import { SHOWN_VIDEO, VIDEO_PLAYS } from './shown-video'

const ROUNDS = 20

const IN_PAGE = `
  ${SHOWN_VIDEO}
  const cardOf = (index) => document.querySelector('.card-frame[data-index="' + index + '"]')
  const videoOf = (index) => cardOf(index)?.querySelector('[data-home-webview-video-root] video')
  const swipeTo = (index) => {
    feedProbe.select(index)
    return timeUntilShown(() => videoOf(index))
  }
  const playBare = async (address) => {
    // The browser would remember the same address.
    const video = Object.assign(document.createElement('video'), { muted: true, autoplay: true, src: address + '&bare' })
    feedProbe.playback.hide()
    document.body.append(video)
    const time = await timeUntilShown(() => video)
    video.src = ''
    video.remove()
    feedProbe.playback.show()
    return time
  }`

/**
 * How long a swipe takes to the first frame when the video was prepared, against one that wasn't; and how long that takes
 * against a bare video element with the same file.
 */
export async function measureFirstFrames(
  context: BrowserContext,
  player: string,
): Promise<{ prepared: number; unprepared: number }> {
  const page = await context.newPage()
  await page.goto(player)
  await page.addScriptTag({ content: IN_PAGE })
  await page.waitForFunction(VIDEO_PLAYS)
  const setNetwork = await controlNetwork(page)
  await setNetwork('limited')
  const [prepared, unprepared]: [number[], number[]] = [[], []]
  for (let round = 1; round <= ROUNDS; round += 1) {
    const index = (round * 7) % 29
    const unpreparedMs: number = await page.evaluate(`swipeTo(${index})`)
    const bareMs: number = await page.evaluate(`playBare(videoOf(${index}).currentSrc)`)
    unprepared.push(unpreparedMs / bareMs)
    const isPrepared = `cardOf(${index + 1}).querySelector('video[data-prepared-opening]')`
    // One that can't be prepared in time counts as it is.
    await page.waitForFunction(isPrepared, null, { timeout: 5000 }).catch(() => undefined)
    const preparedMs: number = await page.evaluate(`swipeTo(${index + 1})`)
    prepared.push(preparedMs / unpreparedMs)
  }
  await setNetwork('free')
  return { prepared: median(prepared), unprepared: median(unprepared) }
}
