/*
 * Looks at sharing under a failing connection and at the way out of its panels. Scripts are cut
 * off only after the page stands, so whatever opens afterwards must have been loaded already, or
 * its absence must leave the page working.
 */
import { expect, it } from 'vitest'
import { openApp } from './support/app'

const SCRIPTS = '**/assets/*.js'

it('has the ways to share ready before somebody asks for them', async () => {
  const { page } = await openApp({
    as: 'linwan',
    path: '/pages/consume/drama-detail?releaseId=drama-umbrella',
  })
  // Listening starts before the wait for the button, so a response that comes in the meantime
  // still counts.
  const isThere = page.waitForResponse((response) => response.url().includes('WorkSharing'))
  await page.getByRole('button', { name: '开始播放' }).waitFor()
  await isThere
  // A response has arrived before its script has run, so a little time is left for that before
  // later scripts are refused.
  await page.waitForTimeout(500)
  await page.route(SCRIPTS, (route) => route.abort())
  await page.getByRole('button', { name: '分享', exact: true }).tap()
  await page.getByRole('dialog', { name: '分享至' }).waitFor()
  expect(await page.getByRole('button', { name: '复制链接' }).isVisible()).toBe(true)
})

it('keeps the button below a poster clear of the edge, and leads from there back to the button that shares', async () => {
  const { page } = await openApp({ as: 'linwan', path: '/pages/consume/drama-detail?releaseId=drama-umbrella' })
  await page.getByRole('button', { name: '分享', exact: true }).tap()
  await page.getByRole('button', { name: '生成分享图' }).tap()
  const save = page.getByRole('button', { name: '保存到相册' })
  await save.waitFor()
  const { y = 0, height = 0 } = (await save.boundingBox()) ?? {}
  // The lower edge of the button may lie at 824 at most, which keeps 20 pixels of the 844 free
  // below it.
  expect(y + height).toBeLessThanOrEqual(844 - 20)

  const panel = page.getByRole('dialog', { name: '分享至' })
  // The poster and the panel each take one step back. After the second, the focus has to be on the
  // button that opened them, or keyboard users would lose their place.
  await page.goBack()
  await panel.waitFor()
  await page.goBack()
  await panel.waitFor({ state: 'detached' })
  const focused = () => page.evaluate(() => document.activeElement?.getAttribute('aria-label'))
  await expect.poll(focused).toBe('分享')
})

it('leaves a shared page usable when the connection is lost before somebody shares it', async () => {
  const { page } = await openApp({ build: 'web', path: '/pages/h5/share-page?id=drama-umbrella' })
  const share = page.getByRole('button', { name: '分享', exact: true })
  await share.waitFor()
  await page.route(SCRIPTS, (route) => route.abort())
  await share.tap()
  // Declining the offer made after the failed load has to leave the page as it was: its title
  // stays, and its tabs still answer.
  await page.getByRole('button', { name: '暂不' }).tap()
  expect(await page.title()).toBe('雨停之前别回头')
  const reviews = page.getByRole('tab', { name: /^剧评/ })
  await reviews.tap()
  expect(await reviews.getAttribute('aria-selected')).toBe('true')
})
