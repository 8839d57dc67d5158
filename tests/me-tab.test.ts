import { expect, it } from 'vitest'
import { openApp } from './support/app'

const TAB = '/pages/me/mine-home'

it('leads back to the open menu, then to the tab, and shows there what was liked meanwhile', async () => {
  const size = { width: 360, height: 640 }
  const { page } = await openApp({ as: 'chujian', path: TAB, size })
  const named = (name: string) => page.getByRole('button', { name, exact: true })
  const menu = page.getByRole('dialog', { name: '更多服务' })
  await named('打开菜单').tap()
  await menu.getByRole('button', { name: '我的二维码' }).tap()
  await expect.poll(() => page.url()).toContain('my-qr-code')
  await page.goBack()
  await menu.waitFor()
  await page.goBack()
  await menu.waitFor({ state: 'detached' })
  expect(page.url()).toContain(TAB)

  await page.getByRole('tab', { name: '收藏' }).tap()
  await page.getByText('收藏打动你的作品').waitFor()
  await page.evaluate(() => (location.hash = '/pages/consume/novel-read-content?releaseId=story-bookshop'))
  await named('收藏').tap()
  await named('取消收藏').waitFor()
  await page.goBack()
  await page.getByRole('button', { name: /旧书店不打烊/ }).tap()
  await expect.poll(() => page.url()).toContain('novel-detail?releaseId=story-bookshop')
})
