/*
 * Tests the page that asks for consent to the AI service, where saving the answer, opening the
 * privacy policy and going on to the wanted page can overlap. Delayed, refused and hanging
 * requests put these in a fixed order. The last test turns to somebody who wanted no such page and
 * must not be disturbed by a failed question.
 */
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
  // The answer takes 600 ms and the document 1200 ms, so the answer comes first. The address is
  // looked at again after a while because a late redirect would pull the reader away only then.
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
    // A handler that neither continues nor aborts leaves the request hanging for good.
    if (fate === 'never comes') return
    await page.waitForTimeout(1200)
    await route.abort()
  })
  const accept = page.getByRole('button', { name: '同意并继续' })
  await accept.tap()
  await page.getByRole('button', { name: '查看隐私政策' }).tap()
  // A load that hangs gives no failure to react to, so here a second tap on the consent leads on.
  if (fate === 'never comes') await accept.tap()
  await expect.poll(() => page.url()).toContain(`#${WANTED}`)
})

it('leaves alone whoever is known again while nobody can tell whether they have agreed: they have asked for nothing', async () => {
  const { page, service } = await openApp({ phone: 'ios', as: 'linwan', path: '/pages/consume/search' })
  await page.getByRole('button', { name: '同意并继续' }).tap()
  await page.getByText('输入关键词').waitFor()
  await page.waitForLoadState('networkidle')
  // Only the first refresh is refused; a later one can make the person known again.
  await service.fail({ path: '/api/v1/auth/refresh', does: 'refuse', status: 503, times: 1 })
  await service.fail({ path: '/api/v1/auth/ai-consent', does: 'refuse', status: 503 })
  // The wait is set up before the page loads, or the response could be missed.
  const asked = page.waitForResponse('**/api/v1/auth/ai-consent')
  await page.goto(page.url().replace('as=linwan', 'again=1'))
  await asked
  // Absence proves nothing at once: a redirect or a notice gets a second to appear.
  await page.waitForTimeout(1000)
  expect(page.url()).toContain('#/pages/consume/search')
  expect(await page.getByText('暂时无法确认授权').count()).toBe(0)
})
