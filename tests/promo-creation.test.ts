import { expect, it } from 'vitest'
import { openApp, type OpenedApp } from './support/app'

const WIZARD = '/pages/trailer/promo-creation?workId=story-umbrella&novelVersionId=story-umbrella-v1&source=mine'

async function openWizard(sameAs?: OpenedApp) {
  const app = await openApp({ as: 'linwan', path: WIZARD, ...(sameAs && { sameAs }) })
  const named = (name: string) => app.page.getByRole('button', { name, exact: true })
  return { ...app, named }
}

const countProductions = async ({ service }: Pick<OpenedApp, 'service'>): Promise<number> => {
  const { productions } = (await service.call('GET', '/dev/promos')) as { productions: unknown[] }
  return productions.length
}

it('begins one production, though the answer is lost and the app is closed while it is made', async () => {
  const app = await openWizard()
  await app.service.fail({ path: '/api/v1/promo-creations', method: 'POST', does: 'drop-answer' })
  await app.named('生宣发视频').tap()
  await app.named('继续生成').tap()
  await app.page.getByText('请求结果暂未确认，请重试核对原操作').waitFor()
  await app.service.clearFaults()
  await app.page.close()

  const { page, named } = await openWizard(app)
  await named('生宣发视频').tap()
  await page.getByText('雨停之前别回头 · 宣发视频').waitFor()
  expect(await countProductions(app)).toBe(1)
})

it('names the price first, and begins nothing without enough points', async () => {
  const app = await openWizard()
  const { page, named } = app
  await app.service.call('POST', '/dev/interviewer', { points: 400 })
  await named('生宣发视频').tap()
  await page.getByText('当前可用 400，还差 600 积分。').waitFor()
  await named('去购买积分').tap()
  await expect.poll(() => page.url()).toMatch(/points-buy\?continuationId=promo-points-/)
  await page.goBack()
  await named('生宣发视频').waitFor()
  expect(await countProductions(app)).toBe(0)
})
