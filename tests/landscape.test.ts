/*
 * Watches a landscape video in the feed, on a turned phone, in a sideways browser and in the
 * player, and checks that controls can be reached and ways back work. Most tests first go through
 * `findLandscapeVideo`, which steps down the feed to one known work. As the controls hide
 * themselves, `tapControl` and the danmaku test look again in a poll and call them up when they
 * are gone.
 */
import type { Page } from 'playwright-core'
import { expect, it } from 'vitest'
import { tapAfterSheet } from './support/after-sheet'
import { openApp } from './support/app'
import { createFinger } from './support/finger'
import { openFeed, waitForSecond, WATCHED } from './support/watching'

/**
 * The card in use on the page in front. Neighbours are inert and would otherwise match the same
 * names.
 */
const CARD = '.page:not([inert]) .card-frame:not([inert])'

async function findLandscapeVideo(page: Page): Promise<void> {
  await waitForSecond(page, 0)
  // The loop has no limit of its own. If the work never comes, the test's timeout ends it. The
  // pause gives the next card time to take over.
  while (!(await page.locator(CARD).getByRole('article', { name: '老莫的渡口' }).count())) {
    await page.keyboard.press('ArrowDown')
    await page.waitForTimeout(300)
  }
  await waitForSecond(page, 0)
}

const isPaused = (page: Page) => page.locator(WATCHED).evaluate((video: HTMLVideoElement) => video.paused)

/** The controls leave by themselves, on a slow machine before one is found. A tap that something else would take fails the test. */
async function tapControl(page: Page, name: string): Promise<void> {
  const control = page.getByRole('button', { name, exact: true })
  // Turns a failed step into false, so that the poll can try again instead of breaking off.
  const isDone = (step: Promise<unknown>) =>
    step.then(
      () => true,
      () => false,
    )
  const tapOrShow = async (): Promise<boolean> => {
    // A tap that is given up may still arrive, so it gets more time than controls that may not be there.
    if (await isDone(control.waitFor({ timeout: 1000 }))) return isDone(control.tap({ timeout: 5000 }))
    // The tap has merely brought the controls back. Returning false lets the next round find the
    // wanted one afresh.
    await page.getByRole('button', { name: '显示或收起播放控件' }).tap()
    return false
  }
  await expect.poll(tapOrShow, { timeout: 30_000 }).toBe(true)
}

it('has everything within reach when the phone is turned in the feed', async () => {
  const { page } = await openFeed()
  await findLandscapeVideo(page)
  await page.getByRole('button', { name: '全屏观看' }).tap()
  await tapControl(page, '选集')
  await page.getByRole('button', { name: '关闭选集' }).tap()
  await tapControl(page, '退出横屏')
  // The main navigation being visible again is the sign that the phone stands upright.
  await expect.poll(() => page.getByRole('navigation', { name: '产品主导航' }).isVisible()).toBe(true)
})

it('turns the phone upright by any way back', async () => {
  const { page } = await openFeed({ phone: 'ios' })
  const finger = await createFinger(page)
  await findLandscapeVideo(page)
  // The left edge of the picture is the upper one of the window in which the turned phone lies.
  const swipeFromEdge = async (): Promise<void> => {
    // The finger starts 8 pixels from the edge, which makes this a swipe back and not one across
    // the picture.
    await finger.put(200, 8)
    await finger.slide(200, 8, 200)
    await finger.lift()
  }
  // Each round turns the phone anew and waits for the cinema to come and go, so one way back can't
  // profit from the one before.
  for (const goBack of [swipeFromEdge, () => page.keyboard.press('Escape'), () => page.goBack()]) {
    await tapAfterSheet(page.getByRole('button', { name: '全屏观看' }))
    await page.locator('.cinema').waitFor({ state: 'attached' })
    await goBack()
    await page.locator('.cinema').waitFor({ state: 'detached' })
    await expect.poll(() => page.getByRole('navigation', { name: '产品主导航' }).isVisible()).toBe(true)
  }
})

it('has every button in reach in a browser that is held sideways', async () => {
  const { page } = await openFeed({ size: { width: 844, height: 390 } })
  const like = page.locator(CARD).getByRole('button', { name: '点赞' })
  const search = page.getByRole('button', { name: '搜索' })
  // It fails where something else would take the tap.
  for (const button of [like, search]) await expect(button.tap({ trial: true })).resolves.toBeUndefined()
})

it('offers to turn a short phone clear of the picture and the title', async () => {
  const { page } = await openFeed({ size: { width: 360, height: 640 } })
  await findLandscapeVideo(page)
  const placeOf = async (selector: string) => {
    // A missing box gives NaN, which makes both comparisons below false, so an element that isn't
    // there fails the test.
    const { y, height } = (await page.locator(CARD).locator(selector).boundingBox()) ?? { y: NaN, height: NaN }
    return { top: y, bottom: y + height }
  }
  const button = await placeOf('.landscape-watch__button')
  for (const other of [await placeOf('.landscape-watch__picture'), await placeOf('.card-texts__title')]) {
    // The button must end above the other element or begin below it. Touching is allowed: a button
    // that ends at 440 and a title that starts at 440 pass.
    expect(button.bottom <= other.top || button.top >= other.bottom).toBe(true)
  }
})

it('lets danmaku fly below the title while the controls show', async () => {
  const { page } = await openFeed()
  await findLandscapeVideo(page)
  await page.getByRole('button', { name: '全屏观看' }).tap()
  await page.locator('.cinema__danmaku').waitFor({ state: 'attached' })
  const isBelow = () =>
    page.evaluate(() => {
      const boxOf = (selector: string) => document.querySelector(selector)?.getBoundingClientRect()
      const [danmaku, title] = [boxOf('.cinema__danmaku'), boxOf('.cinema__title')]
      // This is undefined while either box is missing, and so the poll goes on.
      return danmaku && title && danmaku.top >= title.bottom
    })
  // The controls come by themselves after a wait, and else with a tap; a second one too soon would pause the video.
  const showAndLook = async () => {
    const isShown = await page.locator('.cinema__title').isVisible()
    // The same button shows and hides, so it is tapped just when the title isn't visible.
    if (!isShown) await page.getByRole('button', { name: '显示或收起播放控件' }).tap()
    return isBelow()
  }
  await expect.poll(showAndLook, { interval: 700, timeout: 15_000 }).toBe(true)
})

it('pauses a landscape episode with a tap on it, also while it offers to turn the phone', async () => {
  const { page } = await openFeed()
  await findLandscapeVideo(page)
  await page.locator(CARD).getByRole('button', { name: '观看完整剧情' }).tap()
  await expect.poll(() => page.url()).toContain('/pages/consume/player')
  await page.locator('.page-stack:not(.is-changing)').waitFor()
  await page.getByRole('button', { name: '全屏观看' }).waitFor()
  await waitForSecond(page, 0)
  // The pausing area is tapped while 全屏观看 is on offer, which must not get in its way.
  await page.locator(CARD).getByRole('button', { name: '暂停播放' }).tap()
  await expect.poll(() => isPaused(page)).toBe(true)
})

it('fills a phone-sized browser window, where fingers mean what they mean on a turned phone', async () => {
  const { page } = await openApp({ path: '/pages/consume/player?releaseId=drama-ferryman&episodeId=drama-ferryman-e1' })
  await page.getByRole('button', { name: '全屏观看' }).tap()
  const video = page.locator(WATCHED)
  // The video takes up the whole window, upright as that is.
  await expect.poll(async () => await video.boundingBox()).toMatchObject({ width: 390, height: 844 })
  await page.locator(CARD).getByRole('button', { name: '显示播放控件' }).tap()
  const bar = await page.getByRole('slider', { name: '播放进度' }).boundingBox()
  if (!bar) throw new Error('The progress bar has no place')
  // The tap lies halfway across the bar's box but three quarters down it. As the two shares
  // differ, a tap read along the wrong side would jump to another moment.
  await page.touchscreen.tap(bar.x + bar.width / 2, bar.y + bar.height * 0.75)
  expect(await waitForSecond(page, 30)).toBeLessThan(40)
})
