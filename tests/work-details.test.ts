/*
 * Opens pages about works and checks what survives a detour: the position of a trailer, the story
 * beneath its share panel, the count of shares and the phone's own comment field. The detours end
 * with the browser's way back, so the history entries that the pages and the panel make are under
 * test as well.
 */
import { expect, it } from 'vitest'
import { openApp } from './support/app'

const PROMO = '/pages/consume/promo-video-detail?releaseId=promo-bookshop'

it('plays a trailer on from where its viewer went to read about it', async () => {
  const { page } = await openApp({ as: 'linwan', path: `${PROMO}&play=1` })
  // Reads the seconds played, or 0 if the element has no `currentTime`, so a poll simply waits on.
  const positionOf = async (): Promise<number> =>
    page.locator('#public-promo-player').evaluate((video) => ('currentTime' in video ? Number(video.currentTime) : 0))
  await expect.poll(positionOf).toBeGreaterThan(2)
  await page.getByRole('button', { name: '宣发详情' }).tap()
  await page.getByText('原著故事：').waitFor()
  // The player is removed while the details are read, so its position has to be kept outside the
  // video element.
  expect(await page.locator('video').count()).toBe(0)
  await page.goBack()
  await expect.poll(positionOf).toBeGreaterThan(2)
})

it('closes the share panel of a story with the way back, and only then leaves it', async () => {
  const { page } = await openApp({ as: 'linwan', path: PROMO })
  await page.getByRole('button', { name: '查看原著故事《旧书店不打烊》' }).tap()
  await page.getByRole('heading', { name: '旧书店不打烊', exact: true }).waitFor()
  await page.getByRole('button', { name: '分享' }).tap()
  const sheet = page.getByRole('dialog', { name: '分享至' })
  await sheet.waitFor()
  await page.goBack()
  await sheet.waitFor({ state: 'detached' })
  // The first way back may use up only the entry of the panel. The story must still be the address
  // before the second one leaves it.
  expect(page.url()).toContain('novel-detail')
  await page.goBack()
  await expect.poll(() => page.url()).toContain('promo-video-detail')
})

it('counts a share while the story is still open', async () => {
  const { page } = await openApp({ as: 'linwan', path: '/pages/consume/novel-detail?releaseId=story-bookshop' })
  // The panel lies over it.
  const shares = page.getByRole('img', { name: /^分享\d+次$/, includeHidden: true })
  // The label carries the number, as in "分享12次", so any change of the count changes the text.
  const before = await shares.getAttribute('aria-label')
  await page.getByRole('button', { name: '分享' }).tap()
  await page.getByRole('button', { name: '复制链接' }).tap()
  await expect.poll(() => shares.getAttribute('aria-label')).not.toBe(before)
})

it.each(['novel-detail?releaseId=story-bookshop', 'promo-video-detail?releaseId=promo-bookshop'])(
  "takes the phone's own text field away while another page covers %s",
  async (route) => {
    const path = `/pages/consume/${route}&commentId=gone`
    const { page } = await openApp({ as: 'linwan', path, pose: { 'comment-input': 'native' } })
    const field = page.getByRole('textbox', { name: '原生评论输入' })
    await field.waitFor()
    await page.evaluate(() => void (location.hash = '/pages/consume/cast-list'))
    // The field has to be gone, not merely covered: a native control may lie above the page
    // whatever the page draws.
    await expect.poll(() => field.count()).toBe(0)
    await page.goBack()
    await field.waitFor()
  },
)
