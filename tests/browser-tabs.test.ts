import { expect, it } from 'vitest'
import { openApp, type OpenedApp } from './support/app'

/** A guest who opens it is asked to sign in first. */
const TASKS = '/pages/me/points-tasks'

async function signIn({ page, service }: OpenedApp, phone: string): Promise<void> {
  await page.getByLabel('手机号', { exact: true }).fill(phone)
  await page.getByRole('button', { name: '获取验证码' }).tap()
  await page.getByRole('button', { name: '同意并获取验证码' }).tap()
  await page.getByText('秒后可重发').waitFor()
  await page.getByLabel('验证码', { exact: true }).fill(await service.readSmsCode(phone))
  await page.locator('button[type=submit]').tap()
  await expect.poll(() => page.url()).toContain(`#${TASKS}`)
}

it('leads a tab to the sign-in page when somebody else signs in in another', async () => {
  const one = await openApp({ build: 'web', path: TASKS })
  await signIn(one, '13900001111')
  const other = await openApp({ build: 'web', path: TASKS, sameAs: one })
  await signIn(other, '13900002222')
  await expect.poll(() => one.page.url()).toContain('/pages/auth/login?expired=1')
  expect(other.page.url()).toContain(`#${TASKS}`)
})
