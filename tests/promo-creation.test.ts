/*
 * Leads the making of a promotional video from the first tap to the playing film, and closes the
 * app between the stages. `openWizard` with an earlier app starts again for the same person, and
 * `readProductions` tells what the server holds, so the tests can see that nothing is made or
 * charged twice. The other tests cover the way out and the buying of missing points.
 */
import { expect, it } from 'vitest'
import { PICTURE_POINTS, VIDEO_POINTS } from '../service/promo/spending'
import { buyPoints } from './support/points-shop'
import { openWizard, readProductions, type OpenedWizard } from './support/promo-wizard'

const STORY = { workId: 'story-umbrella', novelVersionId: 'story-umbrella-v1', source: 'mine' }

it('begins one production, though the answer is lost and the app is closed while it is made', async () => {
  const app = await openWizard()
  await app.service.fail({ path: '/api/v1/promo-creations', method: 'POST', does: 'drop-answer' })
  await app.begin()
  // The server has the production although the app never heard so. It is awaited before the app is
  // opened again, or the second start might come too early to find it.
  await expect.poll(() => readProductions(app)).toHaveLength(1)
  await app.service.clearFaults()

  const { page, named } = await openWizard(app)
  await named('生宣发视频').tap()
  await page.getByText('雨停之前别回头 · 宣发视频').waitFor()
  expect(await readProductions(app)).toHaveLength(1)
})

it('asks whoever goes back from the first asset of a video they went on with, and leaves', async () => {
  const app = await openWizard()
  await app.service.call('POST', '/dev/promos', { pace: 0.05 })
  await app.begin()
  await app.stage.waitFor()
  const [production] = await readProductions(app)
  // Names the production in the address, so the wizard opens in the middle of it with no earlier
  // page of its own to go back to.
  const path = `/pages/trailer/promo-creation?${new URLSearchParams({ ...STORY, creationId: production?.id ?? '' })}`
  const { page, named, stage } = await openWizard(app, { path })
  await stage.waitFor()
  await page.goBack()
  await named('直接退出').tap()
  await expect.poll(() => page.url()).toContain('/pages/me/mine-home?tab=novels')
})

it.each(['android', 'ios'] as const)(
  'names the price first, and goes on by itself once the missing points were bought (%s)',
  async (phone) => {
    const app = await openWizard(undefined, { phone, pose: { wallet: 'pays', store: 'buys' } })
    const { page, named } = app
    await app.service.call('POST', '/dev/interviewer', { points: 400 })
    await named('生宣发视频').tap()
    // 400 points and 600 missing make a price of 1000. The 1,200 bought below bring the balance to
    // 1600, which is enough.
    await page.getByText('当前可用 400，还差 600 积分。').waitFor()
    await named('去购买积分').tap()
    // Seeing the price and going to the shop must not begin anything yet.
    expect(await readProductions(app)).toHaveLength(0)
    await buyPoints(page, '1,200')
    // It is asked anew by itself: the price may be another one by now.
    await named('继续生成').tap()
    await expect.poll(() => readProductions(app), { timeout: 10_000 }).toHaveLength(1)
    expect(page.url()).toContain('/pages/trailer/promo-creation')
  },
)

const byWords = (app: OpenedWizard) => app.createByWords()
// The third entry is optional and goes to `openWizard` as `realLife`; the rows without it pass
// `undefined`.
it.each<[string, (app: OpenedWizard) => Promise<void>, number?]>([
  ['pictures drawn from words', byWords],
  ['pictures drawn from words by a server that is far away', byWords, 2],
  ["a photo of one's own", (app: OpenedWizard) => app.createFromPhoto('service/promo/pictures/files/suyun-young.webp')],
])('leads to a finished video with %s, though the app is closed at every stage', async (_, create, realLife) => {
  // Replaced at each stage, so the later steps use the newly opened app and not the page of the
  // one before.
  let app = await openWizard(undefined, { realLife })
  await app.service.call('POST', '/dev/promos', { pace: 0.05 })
  await app.begin()
  await app.stage.waitFor()
  // Awaits the request along with the creation, so the app is not closed before the order for the
  // picture has been sent.
  await Promise.all([app.page.waitForRequest(/\/person-generations$/), create(app)])

  app = await openWizard(app)
  await app.begin()
  await app.chooseAll()

  // The picture chosen before has to be kept: the wizard goes on from there and everything is
  // confirmed only in this round.
  app = await openWizard(app)
  await app.begin()
  await app.chooseAll()
  await app.confirmAll()
  await app.named('生成宣发视频').waitFor()

  app = await openWizard(app)
  await app.named('生宣发视频').tap()
  await app.tapAfterSheet('生成宣发视频')
  await app.page.getByText('宣发视频制作任务').waitFor()

  app = await openWizard(app)
  await app.named('生宣发视频').tap()
  await app.page.getByText('成片可以播放').waitFor({ timeout: 60_000 })
  await app.named('查看成片').tap()
  const film = app.page.locator('.film video')
  await film.evaluate((video: HTMLVideoElement) => video.play())
  // A time above 0 shows that the file really plays, which a visible player would not.
  await expect.poll(() => film.evaluate((video: HTMLVideoElement) => video.currentTime)).toBeGreaterThan(0)
  // One person at two ages, and one video.
  expect(await readProductions(app)).toMatchObject([{ spentPoints: 2 * PICTURE_POINTS + VIDEO_POINTS }])
})
