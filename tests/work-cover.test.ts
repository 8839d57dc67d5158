/*
 * Covers for works, drawn by the service or uploaded by hand. The first test compares the points
 * before and after a lost request and its retry. The others hold an upload back inside the page,
 * leave the editor and open it again, and expect saving to stay closed until the picture has
 * arrived. They move by hash alone, because a reload would remove both the hold and the running
 * upload.
 */
import { expect, it } from 'vitest'
import { tapAfterSheet } from './support/after-sheet'
import { openApp } from './support/app'
import { seeInPassing } from './support/passing-words'

const DRAMA = 'finished-red-lantern-asset'

it('has a cover drawn whose first request was lost, pays for it once, and takes it only on a yes', async () => {
  const path = `/pages/me/drama-publish-editor?dramaId=${DRAMA}`
  const { page, service } = await openApp({ as: 'heqingshan', path })
  await service.call('POST', '/dev/interviewer', { pace: 0.1 })
  const points = async () => ((await service.call('GET', '/dev/points')) as { heqingshan: number }).heqingshan
  const tap = (name: string) => page.getByRole('button', { name, exact: true }).tap()
  const pointsBefore = await points()

  // The request is lost on its way, so the app cannot tell whether it has been paid for. The retry
  // after the reload must not cost a second time.
  await service.fail({ path: `/api/v1/dramas/${DRAMA}/cover:generate`, does: 'drop-request' })
  await tap('AI推荐')
  await page.getByText('本次最高应付 30 积分，确认生成新的封面候选吗？').waitFor()
  await seeInPassing(page, '封面生成结果暂未确认', () => tap('确认生成'))
  await service.clearFaults()
  await page.reload()
  await tap('AI推荐')
  await tap('确认重试')

  const candidate = page.getByAltText('AI 封面候选')
  await candidate.waitFor()
  // Exactly the price that was shown: 30 for one payment, where two would make 60.
  expect(pointsBefore - (await points())).toBe(30)
  const isDrawnByAi = page.getByText('本封面由AI创作生成。')
  // The candidate is visible but not yet accepted, so the note that belongs to a drawn cover must
  // still be missing.
  expect(await isDrawnByAi.count()).toBe(0)
  await tap('使用这张')
  await isDrawnByAi.waitFor()
  expect(await candidate.count()).toBe(0)
})

// The third value is the end of the upload's address. Matching the end keeps `/cover` from also
// catching `/cover-candidates/upload`.
it.each([
  ['video', `/pages/me/drama-publish-editor?dramaId=${DRAMA}`, '/cover'],
  ['story', '/pages/create/novel-editor?novelId=novel-sample-early', '/cover'],
  ['told story', '/pages/create/story-info-editor?assetId=novel-sample-adopted', '/cover-candidates/upload'],
])(
  'hands in no %s without the cover that is still on its way when its editor is opened again',
  async (_, path, call) => {
    const { page } = await openApp({ as: 'heqingshan', path })
    const button = (name: string) => page.locator('.page:not([inert])').getByRole('button', { name, exact: true })
    const isUploading = page
      .locator('.page:not([inert])')
      .getByText(/正在上传封面…|处理中…/)
      .first()
    // In the page: `page.route` misses one upload in three.
    await page.evaluate((end) => {
      const send = window.fetch
      // Matching calls wait for an `arrive` event on the window before the real `fetch` gets them,
      // and others pass straight through. One event frees every call that is waiting at that
      // moment.
      window.fetch = async (address, ...more) => {
        if (String(address).endsWith(end)) await new Promise((resolve) => addEventListener('arrive', resolve))
        return send(address, ...more)
      }
    }, call)

    await button('上传图片').tap()
    // The wait for the file chooser has to begin before the tap that opens it.
    const [album] = await Promise.all([
      page.waitForEvent('filechooser'),
      page.getByRole('button', { name: '从相册选择' }).tap(),
    ])
    await album.setFiles({ name: 'cover.png', mimeType: 'image/png', buffer: await page.screenshot() })
    await page.getByRole('button', { name: '确认上传封面' }).tap()
    await isUploading.waitFor()
    await tapAfterSheet(button('返回'))
    // The old editor has to be gone, and the change of pages finished, before the same address is
    // opened again. Otherwise the checks below could find the first editor.
    await button('保存').waitFor({ state: 'detached' })
    await page.waitForSelector('.page-stack:not(.is-changing)')
    await page.evaluate((hash) => void (location.hash = hash), path)

    await isUploading.waitFor()
    expect(await button('保存').isDisabled()).toBe(true)
    await page.evaluate(() => dispatchEvent(new Event('arrive')))
    await expect.poll(() => button('保存').isEnabled()).toBe(true)
    // The picture of the screen is narrower than any cover.
    const cover = page.locator('.page:not([inert]) .cover img').first()
    // Until the picture is loaded both sizes are 0, and 0 / 0 is NaN, which is not less than 0.5,
    // so the poll goes on. A ratio below one half tells the uploaded screen from the cover that
    // was there before.
    await expect
      .poll(() => cover.evaluate((img: HTMLImageElement) => img.naturalWidth / img.naturalHeight))
      .toBeLessThan(0.5)
  },
)
