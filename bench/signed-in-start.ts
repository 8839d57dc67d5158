import type { BrowserContext } from 'playwright-core'
import { median } from './median'
import { controlNetwork } from './network'
import { SHOWN_VIDEO, VIDEO_PLAYS } from './shown-video'

const ROUNDS = 15
/** What the last start has left: with the cards in it, nobody would wait for the feed. */
const FORGET_FEED = `for (const key of Object.keys(localStorage)) if (key.startsWith('lumo.cache.')) localStorage.removeItem(key)`

/** How many times as long somebody who is signed in waits for the first frame of the feed as a guest does. */
export async function measureSignedInStart(guest: BrowserContext, user: BrowserContext, app: string): Promise<number> {
  const [startAsGuest, startAsUser] = [await prepareStart(guest, app), await prepareStart(user, app, '?as=linwan')]
  const [guestMs, userMs]: [number[], number[]] = [[], []]
  for (let round = 0; round < ROUNDS; round += 1) {
    guestMs.push(await startAsGuest())
    userMs.push(await startAsUser())
  }
  return median(userMs) / median(guestMs)
}

async function prepareStart(context: BrowserContext, app: string, query = ''): Promise<() => Promise<number>> {
  await context.addInitScript(FORGET_FEED)
  const page = await context.newPage()
  await page.goto(`${app}/${query}`)
  await page.waitForFunction(VIDEO_PLAYS)
  const setNetwork = await controlNetwork(page)
  await setNetwork('limited')
  return async () => {
    await page.goto('about:blank')
    await page.goto(app, { waitUntil: 'commit' })
    return page.evaluate(`(() => {
      ${SHOWN_VIDEO}
      return timeUntilShown(() => findWatched('home')).then(() => performance.now())
    })()`)
  }
}
