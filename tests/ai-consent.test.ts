import { expect, it } from 'vitest'
import { openApp } from './support/app'

const WANTED = '/pages/create/outlines?from=home'

it('lets whoever opens a document while the consent is being saved read on, and then leads to the wanted page', async () => {
  const { page, service } = await openApp({ phone: 'ios', as: 'linwan', path: WANTED })
  await page.getByRole('heading', { name: 'AI 服务与数据使用' }).waitFor()
  await service.fail({ path: '/api/v1/auth/ai-consent', does: 'answer-late', delayMs: 600 })
  // The document's code comes later than the answer.
  await page.route('**/privacy-policy*.js', async (route) => {
    await page.waitForTimeout(1200)
    await route.continue()
  })
  await page.getByRole('button', { name: '同意并继续' }).tap()
  await page.getByRole('button', { name: '查看隐私政策' }).tap()
  await expect.poll(() => page.url()).toContain('privacy-policy')
  await page.waitForTimeout(500)
  expect(page.url()).toContain('privacy-policy')
  await page.goBack()
  await expect.poll(() => page.url()).toContain(`#${WANTED}`)
})

it.each(['is lost', 'never comes'])('leads on although the document that was asked for %s', async (fate) => {
  const { page, service } = await openApp({ phone: 'ios', as: 'linwan', path: WANTED })
  await page.getByRole('heading', { name: 'AI 服务与数据使用' }).waitFor()
  await service.fail({ path: '/api/v1/auth/ai-consent', does: 'answer-late', delayMs: 600 })
  await page.route('**/privacy-policy*.js', async (route) => {
    if (fate === 'never comes') return
    await page.waitForTimeout(1200)
    await route.abort()
  })
  const accept = page.getByRole('button', { name: '同意并继续' })
  await accept.tap()
  await page.getByRole('button', { name: '查看隐私政策' }).tap()
  if (fate === 'never comes') await accept.tap()
  await expect.poll(() => page.url()).toContain(`#${WANTED}`)
})
