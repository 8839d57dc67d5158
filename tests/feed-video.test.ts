/*
 * Plays the previews of the feed where it is hard: during quick swipes, on a phone that saves
 * power, without a network, behind sheets, and under Safari's rules for sound. The tests wait for
 * a second of the film to be reached before they go on, so they act on a video that really runs.
 * `WATCHED` is looked up anew each time and so follows the feed from card to card.
 */
import { expect, it } from 'vitest'
import { controlNetwork } from '../bench/network'
import { openApp } from './support/app'
import { savePower } from './support/power-saving'
import { openVisitor } from './support/premiere-room'
import { giveSoundLikeSafari } from './support/safari-sound'
import { listenForFailure, openFeed, showsPicture, waitForSecond, WATCHED } from './support/watching'

const PREPARED = 'video[data-prepared-opening]'

it.each(['0', '50'])(
  'shows the very video that was prepared, and prepares none on the way (view %s ms late)',
  async (delay) => {
    const { page } = await openFeed({ pose: { 'view-delay': delay } })
    await waitForSecond(page, 0)
    // This holds the element itself, not a way to find it. After the swipe the watched video must
    // be this very element, so another one with the same film wouldn't do.
    const prepared = await page.waitForSelector(`[data-index="1"] ${PREPARED}`, { state: 'attached' })
    await page.keyboard.press('ArrowDown')
    const isWatched = () => prepared.evaluate((video, watched) => video === document.querySelector(watched), WATCHED)
    await expect.poll(isWatched).toBe(true)
    await page.waitForSelector(`[data-index="2"] ${PREPARED}`, { state: 'attached' })

    // The swipes are made inside the page, so the 100 ms between them aren't stretched by the way
    // to and from the browser.
    const startsOnTheWay = await page.evaluate(async () => {
      const countStarts = () =>
        globalThis.__lumoNextVideoEvents?.filter(({ stage }) => stage === 'prepare-start').length
      const before = countStarts()
      for (let swipe = 0; swipe < 5; swipe += 1) {
        document.body.dispatchEvent(new KeyboardEvent('keydown', { key: 'ArrowDown', bubbles: true }))
        await new Promise((resolve) => setTimeout(resolve, 100))
      }
      // Without a list of events both counts are NaN, and so is the difference, which fails the
      // check instead of passing for 0.
      return Number(countStarts()) - Number(before)
    })
    expect(startsOnTheWay).toBe(0)
    await waitForSecond(page, 0)
    // Once the swiping is over, preparing must begin again: the 0 above mustn't come from its
    // having stopped for good.
    await page.waitForSelector(PREPARED, { state: 'attached' })
    // The watched one, a prepared one, the one that was left, and one that gives its opening picture.
    expect(await page.locator('video').count()).toBeLessThanOrEqual(4)
  },
)

it('shows each card and each episode under ▶ on a phone that saves power, and plays it with one tap', async () => {
  const { page } = await openVisitor({ phone: 'ios', as: 'linwan' })
  // Done before the feed is opened, so that its first card is affected already.
  await page.evaluate(savePower)
  await page.getByRole('button', { name: '首页' }).tap()
  // The page left behind is inert, so the same locator finds the card in the feed and later the
  // episode in the player.
  const card = page.locator('.page:not([inert]) .card-frame:not([inert])')
  const play = async () => {
    const button = card.getByRole('button', { name: '播放视频' })
    await button.tap()
    await waitForSecond(page, 0)
    // The button has to go after a single tap, while the film runs.
    await expect.poll(() => button.count()).toBe(0)
  }
  await play()
  await page.keyboard.press('ArrowDown')
  await card.getByRole('article', { name: '夜车开往海边' }).waitFor()
  await play()
  await card.getByRole('button', { name: /观看完整/ }).tap()
  await page.locator('.player-page').waitFor()
  await play()
})

it('goes on at the same second when the network is back', async () => {
  const { page, service } = await openFeed()
  // A streamed one, which isn't loaded to its end before anything can happen to it.
  await service.fail({ path: '/media/videos/drama-ferryman-preview/*', does: 'slow', bytesPerSecond: 80_000 })
  const isThere = () => page.locator('.card-frame:not([inert])').getByRole('article', { name: '老莫的渡口' }).count()
  // Swipes until the card is there, so the test doesn't depend on its place in the feed.
  while (!(await isThere())) {
    await page.keyboard.press('ArrowDown')
    await page.waitForTimeout(300)
  }
  await waitForSecond(page, 1)
  const setNetwork = await controlNetwork(page)
  const { waitForFailure, waitForReturn } = await listenForFailure(page)
  await setNetwork('offline')
  const second = await waitForFailure()
  expect(await showsPicture(page)).toBe(true)
  await setNetwork('free')
  // Nothing is tapped here: the preview must go on by itself once the network is back.
  expect(await waitForReturn()).toBeCloseTo(second, 0)
})

it('stands still behind the list of friends, and plays on after its end came behind the comments', async () => {
  const { page } = await openFeed({ as: 'linwan' })
  await waitForSecond(page, 0)
  const video = page.locator(WATCHED)
  // A busy machine takes longer to open the comments than the preview lasts.
  await video.evaluate((element: HTMLVideoElement) => void (element.playbackRate = 0.1))
  const readSecond = () => video.evaluate(({ currentTime }: HTMLVideoElement) => currentTime)
  const rail = page.locator('.card-frame:not([inert])')
  await rail.getByRole('button', { name: '分享' }).tap()
  await page.getByRole('button', { name: '更多好友' }).tap()
  await expect.poll(() => video.evaluate(({ paused }: HTMLVideoElement) => paused)).toBe(true)
  const second = await readSecond()
  await page.waitForTimeout(1000)
  // Compared exactly, because at a tenth of the speed a film that still ran would have moved by
  // only about 0.1 s in this time.
  expect(await readSecond()).toBe(second)
  // Sharing took two taps to open and takes two presses of Escape to leave. The film must go on
  // after the first.
  await page.keyboard.press('Escape')
  await waitForSecond(page, second)
  await page.keyboard.press('Escape')

  await rail.getByRole('button', { name: '评论' }).tap()
  await page.getByRole('dialog', { name: '评论', exact: true }).waitFor()
  // At normal speed and half a second before its end, the film ends while the comments are still
  // open.
  await video.evaluate((element: HTMLVideoElement) => {
    Object.assign(element, { playbackRate: 1, currentTime: element.duration - 0.5 })
  })
  await expect.poll(() => video.evaluate(({ ended }: HTMLVideoElement) => ended)).toBe(true)
  await page.keyboard.press('Escape')
  await waitForSecond(page, 0)
})

it('begins each film with its sound in Safari once somebody has tapped, also one that still loads then', async () => {
  const { page, context, service } = await openApp({ build: 'web', path: '/pages/launch/conference' })
  await context.addInitScript(giveSoundLikeSafari)
  // An init script runs only in documents loaded after it was added, so the page has to be loaded
  // once more.
  await page.reload()
  // This is the only tap before the three films, which are then reached by key.
  await page.getByRole('button', { name: '首页' }).tap()
  const card = page.locator('.card-frame:not([inert])')
  const isMuted = async () => {
    await waitForSecond(page, 0)
    return page.locator(WATCHED).evaluate(({ muted }: HTMLVideoElement) => muted)
  }
  for (const name of ['雨停之前别回头', '夜车开往海边', '《旧书店不打烊》先导预告']) {
    await card.getByRole('article', { name }).waitFor()
    expect(await isMuted()).toBe(false)
    await page.keyboard.press('ArrowDown')
  }

  // Only the first request for a video is held back, for 5 seconds, so the tap on 展开 comes while
  // the film is still loading.
  await service.fail({ path: '/media/videos/*', does: 'answer-late', delayMs: 5000, times: 1 })
  await page.reload()
  await page.locator(WATCHED).waitFor({ state: 'attached' })
  await card.getByText('展开').tap()
  expect(await isMuted()).toBe(false)
})
