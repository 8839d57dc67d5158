/*
 * Follows finished promo videos from handing in to watching and sharing. Each test opens the app
 * as the same author on a page for one video and works with its buttons. Where time or failure
 * matters, the service is told to skip seconds, drop an answer or let the film's address expire,
 * so that the page has to recover by itself.
 */
import { expect, it } from 'vitest'
import { openApp, originOf } from './support/app'
import { seeInPassing } from './support/passing-words'

const FINISHED = 'film-promo-sample-delivered'
const IN_REVIEW = 'promo-told-sewing-machine-4'

it('hands a video in once, though the answer is lost, follows it until it is published, and shares it with a guest', async () => {
  const path = `/pages/trailer/trailer-share?assetId=${FINISHED}`
  const author = await openApp({ as: 'heqingshan', path })
  const { page, service } = author
  const sent: string[] = []
  page.on('request', (request) => request.url().endsWith('/submit') && sent.push(request.method()))
  await service.fail({ path: `/api/v1/promo-videos/${FINISHED}/submit`, does: 'drop-answer' })
  await page.getByRole('button', { name: '提交审核并发布' }).tap()
  await page.getByText('已提交审核，通过且转码就绪后自动发布。').waitFor()
  // The review and what follows it are skipped on the side of the service, so that sharing is
  // possible without a real wait.
  await service.call('POST', '/dev/promos', { skipSeconds: 30 })
  await page.getByRole('button', { name: '分享好友' }).tap()
  const copy = page.getByRole('button', { name: '复制链接', exact: true })
  await seeInPassing(page, '链接已复制', () => copy.tap())
  const link = new URL(await page.evaluate(() => navigator.clipboard.readText()))
  const { page: friend, origin } = await openApp({ sameAs: author, build: 'web', origin: originOf('web') })
  // Only path and query are taken from the copied link. The origin is that of the web build under
  // test, which the guest opens without an account being named.
  await friend.goto(origin + link.pathname + link.search)
  await friend.getByRole('button', { name: '播放视频' }).first().waitFor()

  // The first way back closes the panel.
  await page.goBack()
  await page.getByRole('button', { name: '复制链接' }).waitFor({ state: 'detached' })
  await page.goBack()
  // The page below has heard of it, too.
  await page.getByRole('button', { name: '提交审核并发布', disabled: true }).waitFor()
  // Compared at the very end, so that a second POST at any time up to here would show.
  expect(sent).toEqual(['POST'])
})

it('plays as soon as there is an address, and goes on while the review does', async () => {
  const path = `/pages/trailer/promo-share-center?assetId=${IN_REVIEW}`
  const { page } = await openApp({ as: 'heqingshan', path })
  // The pattern below accepts a position from 00:06 on. By then about three answers have brought a
  // new address, and a film that started over with each of them would stay near 00:02.
  await page.getByRole('button', { name: '播放视频', exact: true }).tap()
  // The page hears of the review every two seconds, each time with another address of the film.
  await page.getByText(/^00:(0[6-9]|[1-3]\d) \/ 00:3\d$/).waitFor()
  await page.getByRole('button', { name: /宣发视频详情$/ }).tap()
  await page.getByRole('button', { name: '审核中' }).waitFor()
  expect(await page.getByRole('dialog').count()).toBe(0)
})

it('shares a published film while it is watched, and turns it with the phone', async () => {
  const path = '/pages/trailer/promo-share-center?assetId=asset-promo-village&play=1'
  const { page } = await openApp({ as: 'heqingshan', path })
  // Exact, because a name otherwise matches as a part: 分享 would also find a longer label that
  // contains it.
  const named = (name: string) => page.getByRole('button', { name, exact: true })
  await named('分享').tap()
  await named('复制链接').tap()
  await page.goBack()
  await named('全屏观看').tap()
  await named('退出横屏').tap()
  await expect.poll(() => named('退出横屏').count()).toBe(0)
})

it('plays a film whose address has ended with another one, once that is asked for', async () => {
  const { page, service } = await openApp({
    as: 'heqingshan',
    path: '/pages/trailer/promo-share-center?assetId=asset-promo-village',
  })
  const named = (name: string) => page.getByRole('button', { name, exact: true })
  await named('播放视频').waitFor()
  // The fault comes only after the page is ready to play, so the address it holds is one that has
  // ended since.
  await service.fail({ path: '/media/videos/*', does: 'expire' })
  await named('播放视频').tap()
  await page.getByText('视频暂时无法播放').waitFor()
  // A tap that comes before the page has asked for the other address must be repeated.
  const tapUntilItPlays = async (): Promise<boolean> => {
    const retry = named('重试播放').last()
    if (await retry.isVisible()) await retry.tap()
    return named('暂停视频').last().isVisible()
  }
  // Each round taps at most once and looks at once whether the film plays. A round that comes too
  // early gives false, and the next one tries again.
  await expect.poll(tapUntilItPlays).toBe(true)
})
