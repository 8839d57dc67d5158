/*
 * Registers a new number from the feed and watches what happens behind the welcome dialog. The
 * feed is opened before the sign-in page so that it is there to return to. Its video is then moved
 * close to its end while the dialog is open, and the address has to stay the same until the dialog
 * is closed.
 */
import { expect, it } from 'vitest'
import { openApp } from './support/app'

const PHONE = '13900005678'
/**
 * The target is a value within a query, so its slashes have to be escaped.
 */
const LOGIN = `/pages/auth/login?gate=1&redirect=${encodeURIComponent('/pages/consume/home')}`

it('shows the welcome points once to whoever registers from the feed, which waits meanwhile', async () => {
  const { page, service } = await openApp({ path: '/pages/consume/search' })
  const open = async (path: string) => {
    await page.evaluate((hash) => (location.hash = hash), path)
    await page.locator(`[data-route="${path.slice(1).split('?')[0]}"]`).waitFor()
  }
  await page.locator('[data-route="pages/consume/search"]').waitFor()
  await open('/pages/consume/home')
  await open(LOGIN)
  await page.getByLabel('手机号', { exact: true }).fill(PHONE)
  await page.getByRole('button', { name: '获取验证码' }).tap()
  await page.getByRole('button', { name: '同意并获取验证码' }).tap()
  await page.getByText('秒后可重发').waitFor()
  await page.getByLabel('验证码', { exact: true }).fill(await service.readSmsCode(PHONE))
  await page.locator('button[type=submit]').tap()

  const dialog = page.getByRole('dialog', { name: '欢迎积分' })
  await dialog.first().waitFor()
  // `first()` above tolerates several dialogs, so that this count can tell one from two.
  expect(await dialog.count()).toBe(1)
  const video = page.locator('[data-route="pages/consume/home"] video').first()
  await expect.poll(() => video.evaluate((element: HTMLVideoElement) => element.currentTime)).toBeGreaterThan(0)
  // Leaves 0.3 seconds to play. The two seconds below are thus more than enough for the end to
  // come and for a feed that does not wait to move on.
  await video.evaluate((element: HTMLVideoElement) => (element.currentTime = element.duration - 0.3))
  await page.waitForTimeout(2000)
  expect(page.url()).toContain('#/pages/consume/home')
  await dialog.getByRole('button', { name: '知道了' }).tap()
  await dialog.waitFor({ state: 'detached' })
})
