/*
 * Drives the promo wizard in a browser, against a service whose productions, pace and faults are
 * set through its development calls. Two of the tests go through openProp, which brings an app to
 * the step where a prop's picture is confirmed; given an earlier app it leaves the production
 * alone, so that a test can close the page and see what is still known. The last test opens the
 * app by itself and goes only as far as the choice of a language.
 */
import { expect, it } from 'vitest'
import { tapAfterSheet } from './support/after-sheet'
import { openApp, type OpenedApp } from './support/app'

const WIZARD = '/pages/trailer/promo-creation?workId=story-umbrella&novelVersionId=story-umbrella-v1&source=mine'

/** The first prop of a production that needs no people. */
async function openProp(sameAs?: OpenedApp) {
  const app = await openApp({ as: 'linwan', path: WIZARD, isHurried: true, ...(sameAs && { sameAs }) })
  const { page, service } = app
  const named = (name: string | RegExp) => page.getByRole('button', { name, exact: true })
  // A second opening must skip this call and the tap on 继续生成 below: it is to find the production
  // that the first one left.
  if (!sameAs) await service.call('POST', '/dev/promos', { pace: 0.2, hasRoles: false })
  await named('生宣发视频').tap()
  if (!sameAs) await named('继续生成').tap()
  await page.getByRole('region', { name: '确认道具资产' }).waitFor()
  return { ...app, named, candidates: page.getByRole('button', { name: /^预览/ }) }
}

it('keeps the picture that was chosen for a prop, also when the app is closed', async () => {
  const first = await openProp()
  await first.candidates.nth(1).tap()
  await first.named('确认使用').tap()
  await first.page.getByText('本项已确认').waitFor()
  // With this page gone, nothing that the second opening shows can come from its memory.
  await first.page.close()

  const { page, candidates, named } = await openProp(first)
  await page.getByText('本项已确认').waitFor()
  expect(await named('下一步').isEnabled()).toBe(true)
  await candidates.nth(1).tap()
  await page.getByText(/已确认使用这张图片/).waitFor()
  await named('确认使用').tap()
  await page.getByText(/已确认使用这张图片/).waitFor({ state: 'hidden' })
})

it('draws another picture once, though the answer is lost, while something else is looked at', async () => {
  const { page, service, candidates, named } = await openProp()
  const orders: string[] = []
  // Listening starts before the order is confirmed, so that a repeated POST would be counted as
  // well.
  page.on('request', (request) => {
    if (request.method() === 'POST' && request.url().endsWith('/generations')) orders.push(request.url())
  })
  await candidates.first().tap()
  await tapAfterSheet(named('重新生成'))
  await page.getByRole('textbox').fill('换成红色')
  const { productions } = (await service.call('GET', '/dev/promos')) as { productions: { id: string }[] }
  const generations = `/api/v2/promo-creations/${productions[0]?.id}/asset-workbench/generations`
  // The answer is dropped and not the request: the order goes out once, while the page cannot know
  // what became of it.
  await service.fail({ path: generations, method: 'POST', does: 'drop-answer' })
  await named('确认生成').tap()
  await named('核对中…').waitFor()
  await service.clearFaults()
  await named('关闭').tap()
  const before = await candidates.count()
  const readUnsent = () =>
    page.evaluate(() => Object.keys(localStorage).filter((key) => key.includes('asset-picture')).length)
  // One key stands for the order whose outcome is open. At the end none may be left, with still a
  // single POST.
  expect(await readUnsent()).toBe(1)
  await candidates.last().tap()
  await named('关闭弹窗').tap()
  await expect.poll(() => candidates.count(), { timeout: 15_000 }).toBeGreaterThan(before)
  expect([orders.length, await readUnsent()]).toEqual([1, 0])
})

it('leads out of a video without a choice in one step, also when the app was closed', async () => {
  const app = await openApp({ as: 'linwan', path: WIZARD })
  const chosen = { automatic_object_assets: true, asset_confirmation_snapshot: false }
  await app.service.call('POST', '/dev/promos', { pace: 0, hasRoles: false, capabilities: chosen })
  const begin = async ({ page }: OpenedApp) => {
    await page.getByRole('button', { name: '生宣发视频' }).tap()
    const language = page.getByRole('radiogroup', { name: '配音语言' })
    const agree = page.getByRole('button', { name: '继续生成' })
    // isVisible does not wait, so one of the two must be on screen first: the agreement, or the
    // languages when nothing is left to agree to.
    await language.or(agree).waitFor()
    if (await agree.isVisible()) await agree.tap()
    await language.waitFor()
  }
  await begin(app)
  await app.page.close()

  const later = await openApp({ as: 'linwan', path: WIZARD, sameAs: app })
  await begin(later)
  await later.page.getByRole('button', { name: '返回编辑资产' }).tap()
  await expect.poll(() => later.page.url()).toContain('mine-home?tab=novels')
})
