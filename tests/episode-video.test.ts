/*
 * Drives the full-episode player in a browser page: the way into it from the feed and back,
 * refused and missing video pieces, the reported place, the cards that are drawn, a reload and a
 * like without an answer. Faults are set on the service that `openApp` gives, the loss of the
 * network on the page. Both tests that break a film start listening before they break it, then
 * compare the second of the failure with the one at which the film goes on.
 */
import { expect, it } from 'vitest'
import { controlNetwork } from '../bench/network'
import { openApp } from './support/app'
import { readFilmMark } from './support/film-mark'
import { listenForFailure, openFeed, showsPicture, waitForSecond, WATCHED, watchPicture } from './support/watching'

const EPISODE = 'releaseId=drama-umbrella&episodeId=drama-umbrella-e1'
/**
 * Cards beside the current one are inert while they get ready, so this leaves only the one in use.
 */
const CARD = '.card-frame:not([inert])'
const PIECES = '/media/videos/drama-umbrella-e1/*'

// While all cores are busy, a single look may fall between two pictures. What is really wrong fails each time.
const BUSY = { retry: 3 }

it.each(['0', '50'])(
  'always shows a picture between the feed and the player (view %s ms late)',
  BUSY,
  async (delay) => {
    const { page } = await openFeed({ pose: { 'view-delay': delay } })
    await waitForSecond(page, 0)
    await page.keyboard.press('ArrowDown')
    const card = page.locator(CARD)
    await card.getByRole('article', { name: '夜车开往海边' }).waitFor()
    await waitForSecond(page, 0)

    // The watch begins once the second card plays, so it covers the change into the player and the
    // one back, but not the swipe before. An empty list at the end means that nothing was found in
    // between.
    const endWatch = watchPicture(page)
    await card.getByRole('button', { name: /观看完整/ }).tap()
    const player = page.locator('.player-page')
    await player.waitFor()
    await waitForSecond(page, 1)
    await page.getByRole('button', { name: '返回' }).tap()
    await player.waitFor({ state: 'detached' })
    // The feed has to play again before the watch ends, or the last part of the way back would go
    // unwatched.
    await waitForSecond(page, 0)
    expect(await endWatch()).toEqual([])
    expect(await card.getByRole('article').getAttribute('aria-label')).toBe('夜车开往海边')
  },
)

it('goes on at the same second with a new address when its own is refused', async () => {
  const { page, service } = await openApp({ path: `/pages/consume/player?${EPISODE}` })
  // Else the whole episode is there before anything can happen to it.
  await service.fail({ path: PIECES, does: 'slow', bytesPerSecond: 250_000 })
  await waitForSecond(page, 1)
  await service.clearFaults()
  const { waitForFailure, waitForReturn } = await listenForFailure(page)
  // At the slow pace only a part of the episode has come by now, so the player must still ask for
  // pieces, and those are refused.
  await service.fail({ path: PIECES, does: 'expire' })
  const second = await waitForFailure()
  // With 0 digits, the two may differ by less than half a second: 12.4 passes for 12.0, 12.5
  // doesn't.
  expect(await waitForReturn()).toBeCloseTo(second, 0)
  expect(await page.locator(WATCHED).evaluate(readFilmMark)).toMatchObject({ film: 1 })
})

it('keeps picture and place while the network is away, and goes on when asked to', async () => {
  const { page, service } = await openApp({ path: `/pages/consume/player?${EPISODE}` })
  await service.fail({ path: PIECES, does: 'slow', bytesPerSecond: 250_000 })
  await waitForSecond(page, 2)
  const setNetwork = await controlNetwork(page)
  const { waitForFailure, waitForReturn } = await listenForFailure(page)
  await setNetwork('offline')
  const retry = page.getByRole('button', { name: '重试播放' })
  await retry.waitFor()
  // The button may show up later than the failure. As listening began before the network went, the
  // second is still known here.
  const second = await waitForFailure()
  expect(await showsPicture(page)).toBe(true)
  // The network returns before the tap, yet the button must still be there: here the film waits to
  // be asked.
  await setNetwork('free')
  await page.getByText('网络不太稳定，请重试').waitFor()
  await retry.tap()
  expect(await waitForReturn()).toBeCloseTo(second, 0)
})

it('reports the second at which an episode was left', async () => {
  // Starting at 40 s, the episode passes 41 s after about one second of play.
  const path = `/pages/consume/player?${EPISODE}&source=home-feed&resumePositionMs=40000`
  const { page, service } = await openApp({ as: 'linwan', path })
  // In the page itself: on a slow machine a tap comes a second later.
  await page.waitForFunction((watched) => {
    // Without a video this is `Number(undefined)`, so NaN, which isn't greater than 41, and the
    // wait goes on. Looking and clicking happen in the same step, so the film is left just after
    // 41 s.
    const isThere = Number(document.querySelector<HTMLVideoElement>(watched)?.currentTime) > 41
    if (isThere) document.querySelector<HTMLElement>('.player-page [aria-label="返回"]')?.click()
    return isThere
  }, WATCHED)
  // The report may arrive after the page was left, hence the poll. The list must have exactly one
  // entry, with whole seconds: leaving at 41.3 counts as 41.
  await expect.poll(() => service.call('GET', '/dev/reading-progress')).toMatchObject([{ lastPosition: 41 }])
})

it('draws a few of 79 episodes, and holds videos only beside the current one', async () => {
  const { page } = await openApp({
    path: '/pages/consume/player?releaseId=drama-seventh-key&episodeId=drama-seventh-key-e31',
  })
  await waitForSecond(page, 0)
  for (let swipe = 0; swipe < 3; swipe += 1) {
    // Each swipe waits until a card beside the current one has its video, so there is always one
    // that could wrongly be kept.
    await page.waitForSelector('.card-frame[inert] video[data-prepared-opening]', { state: 'attached' })
    await page.keyboard.press('ArrowDown')
    await page.waitForTimeout(600)
  }
  await waitForSecond(page, 0)
  expect(await page.locator('.card-frame').count()).toBeLessThanOrEqual(5)
  const holders = await page
    .locator('.card-frame:has(video)')
    .evaluateAll((cards) => cards.map((card) => Number(card.getAttribute('data-index'))))
  // Episode 31 has index 30, and three swipes lead to 33. Only 32, 33 and 34 may hold a video.
  expect(holders.every((index) => Math.abs(index - 33) <= 1)).toBe(true)
})

it('opens the episode that was watched last when the page is loaded again', async () => {
  const { page } = await openApp({ path: `/pages/consume/player?${EPISODE}` })
  await waitForSecond(page, 0)
  // At its upper edge, where the progress bar can be touched, too.
  await page
    .locator(CARD)
    .getByRole('button', { name: '选集' })
    .tap({ position: { x: 60, y: 2 } })
  await page.getByRole('button', { name: '播放第 2 集', exact: true }).tap()
  // The reload opens what the address says, so the address must name the second episode first.
  await expect.poll(() => page.url()).toContain('episodeId=drama-umbrella-e2')
  await page.reload()
  await expect.poll(() => page.locator('.player-screen__episode').textContent()).toBe('第2集')
})

it('shows that a tap on the heart was heard before the server has answered', async () => {
  const { page, service } = await openApp({ as: 'linwan', path: `/pages/consume/player?${EPISODE}` })
  // The like never gets its answer, so the busy state below can only come from the tap itself.
  await service.fail({ path: '/api/v1/likes', does: 'hang' })
  const heart = page.locator(CARD).getByRole('button', { name: '点赞' })
  await heart.tap()
  await expect.poll(() => heart.getAttribute('aria-busy')).toBe('true')
})
