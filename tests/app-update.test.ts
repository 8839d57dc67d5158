/*
 * Announces an update of the app twice, first with a broken package and then with a sound one, and
 * reads from the page's storage which version was taken on. The broken one must be reported and
 * leave no version behind.
 */
import { expect, it } from 'vitest'
import { openApp } from './support/app'
import { seeInPassing } from './support/passing-words'

it('runs a new version of the app when it is what was announced, and nothing else', async () => {
  const me = { path: '/pages/me/mine-home' }
  const first = await openApp(me)
  await first.service.call('POST', '/dev/app-update', { package: 140, isBroken: true })
  const update = async ({ page }: typeof first) => {
    await page.reload()
    await page.getByText('发现新版本 v1.0.140').waitFor()
    await page.getByRole('button', { name: '立即更新' }).tap()
  }
  const versionOf = ({ page }: typeof first) =>
    page.evaluate(() => localStorage.getItem('posed-phone.resource-version'))
  await seeInPassing(first.page, '安装包校验失败，请重新下载', () => update(first))
  expect(await versionOf(first)).toBeNull()

  const other = await openApp({ ...me, meets: first })
  await other.service.call('POST', '/dev/app-update', { package: 140 })
  await update(other)
  // The new version is only expected to be stored after the restart, which loads the page again.
  await other.page.getByRole('button', { name: '立即重启' }).tap()
  await other.page.waitForEvent('load')
  expect(await versionOf(other)).toBe('140')
})
