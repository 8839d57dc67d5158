import type { Page } from 'playwright-core'
import { expect, it } from 'vitest'
import { openApp, type OpenAppOptions } from './support/app'

// Legal documents, which need no sign-in: the first one leads to the second.
const COLLECTED = '/pages/me/settings-info-collect'
const PRIVACY = '/pages/me/privacy-policy'
const PREMIERES = '/pages/launch/conference'
const HOME = '/pages/consume/home'

interface Frame {
  /** The page on top, and how much of the screen's width it is away from its place. */
  route: string
  away: number
  /** The colour of the clock in the status bar. */
  ink: string
}

/** Opens the app and looks at every frame from then on. */
async function openWatched(path: string, options: OpenAppOptions = {}) {
  const { page } = await openApp({ path, ...options })
  await waitForPage(page, path)
  // The splash is gone.
  await page.waitForTimeout(1000)
  await page.evaluate(() => {
    const frames: Frame[] = []
    const bar = document.querySelector('posed-phone')?.shadowRoot?.querySelector('.status-bar')
    requestAnimationFrame(function look() {
      const top = document.querySelector<HTMLElement>('.page:not([inert])')
      const away = (top?.getBoundingClientRect().left ?? 0) / innerWidth
      frames.push({ route: `/${top?.dataset.route}`, away, ink: bar ? getComputedStyle(bar).color : '' })
      requestAnimationFrame(look)
    })
    Object.assign(window, { readFrames: () => frames.splice(0) })
  })
  /** The frames since the last call, of this page only. */
  const framesOf = async (route: string): Promise<Frame[]> => {
    await page.waitForTimeout(500)
    const frames: Frame[] = await page.evaluate('readFrames()')
    return frames.filter((frame) => frame.route === route)
  }
  return { page, framesOf }
}

const go = (page: Page, url: string) => page.evaluate((hash) => void (location.hash = hash), url)
const waitForPage = (page: Page, path: string) =>
  page.locator(`.page:not([inert])[data-route="${path.slice(1)}"]`).waitFor()
const farthest = (frames: Frame[]) => Math.max(...frames.map(({ away }) => Math.abs(away)))

it.each([
  ['ios', 1, 0.3],
  ['android', 0.18, 0],
] as const)('lets pages come and go as on %s, but not between tabs', async (phone, comesFrom, waitsAt) => {
  const { page, framesOf } = await openWatched(PREMIERES, { phone })
  await go(page, COLLECTED)
  await waitForPage(page, COLLECTED)
  const opened = await framesOf(COLLECTED)
  expect(farthest(opened)).toBeGreaterThan(comesFrom * 0.5)
  expect(farthest(opened)).toBeLessThanOrEqual(comesFrom)
  expect(opened.at(-1)?.away).toBe(0)

  await page.goBack()
  await waitForPage(page, PREMIERES)
  expect(farthest(await framesOf(PREMIERES))).toBeLessThanOrEqual(waitsAt)
  await expect.poll(() => page.locator('[data-route]').count()).toBe(2)

  await go(page, '/pages/me/mine-home')
  await waitForPage(page, '/pages/me/mine-home')
  expect(farthest(await framesOf('/pages/me/mine-home'))).toBe(0)
})

it('moves nothing for people who want less motion', async () => {
  const { page, framesOf } = await openWatched(PREMIERES, { phone: 'ios' })
  await page.emulateMedia({ reducedMotion: 'reduce' })
  await go(page, COLLECTED)
  await waitForPage(page, COLLECTED)
  expect(farthest(await framesOf(COLLECTED))).toBe(0)
})

it.each(['no-preference', 'reduce'] as const)('opens one page for a double tap (motion: %s)', async (reducedMotion) => {
  const { page } = await openWatched(COLLECTED)
  await page.emulateMedia({ reducedMotion })
  const button = page.getByRole('button', { name: /隐私政策/ })
  // Once its code is there, the page opens between the two taps.
  await button.tap()
  await waitForPage(page, PRIVACY)
  await page.goBack()
  await waitForPage(page, COLLECTED)
  await page.waitForTimeout(600)
  await button.scrollIntoViewIfNeeded()
  const { x, y, width, height } = (await button.boundingBox())!
  await page.evaluate((route) => {
    const hits: string[] = []
    document.addEventListener('click', ({ target }) => {
      if (target instanceof Element && target.closest(`[data-route="${route}"]`)) hits.push(target.outerHTML)
    })
    Object.assign(window, { hits })
  }, PRIVACY.slice(1))
  const tap = () => page.touchscreen.tap(x + width / 2, y + height / 2)
  await Promise.all([tap(), tap()])
  await waitForPage(page, PRIVACY)
  await page.waitForTimeout(600)
  expect(await page.locator(`[data-route="${PRIVACY.slice(1)}"]`).count()).toBe(1)
  expect(await page.evaluate('hits')).toEqual([])
  // A moment later the page answers.
  await page.getByRole('button', { name: '返回' }).tap()
  await waitForPage(page, COLLECTED)
})

it('never writes the clock in white on a white page', async () => {
  const { page, framesOf } = await openWatched(PREMIERES, { phone: 'ios' })
  await go(page, HOME)
  await waitForPage(page, HOME)
  const [white, black] = ['rgb(255, 255, 255)', 'rgb(0, 0, 0)']
  expect(new Set((await framesOf(HOME)).map(({ ink }) => ink))).toEqual(new Set([white]))

  // The clock stands on the old page until the new one has come near.
  await go(page, COLLECTED)
  await waitForPage(page, COLLECTED)
  const opened = await framesOf(COLLECTED)
  expect(opened[0]?.ink).toBe(white)
  // The first look is taken before that frame is drawn.
  const inPlace = opened.slice(1).filter(({ away }) => away === 0)
  expect(inPlace.map(({ ink }) => ink)).not.toContain(white)

  await page.emulateMedia({ reducedMotion: 'reduce' })
  await page.goBack()
  await waitForPage(page, HOME)
  expect((await framesOf(HOME)).map(({ ink }) => ink)).not.toContain(black)
  await go(page, COLLECTED)
  await waitForPage(page, COLLECTED)
  expect((await framesOf(COLLECTED)).map(({ ink }) => ink)).not.toContain(white)
})
