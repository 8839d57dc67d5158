import { expect, it } from 'vitest'
import { openApp } from './support/app'

const PHONE = '13800010004'

it('lets somebody leave, think again after a restart, and find everything as it was', async () => {
  const { page, service } = await openApp({ as: 'heqingshan', path: '/pages/me/account-security' })
  const tap = (name: string) => page.getByRole('button', { name }).last().tap()
  const isOn = (route: string) => expect.poll(() => page.url(), { timeout: 10_000 }).toContain(`#${route}`)
  await tap('账号注销')
  await tap('仍要注销')
  await tap('获取验证码')
  await page.getByText(/秒后重试/).waitFor()
  await page.getByLabel('短信验证码').fill(await service.readSmsCode(PHONE))
  await tap('提交注销申请')
  await isOn('/pages/me/account-closure')

  await page.goto(page.url().replace('as=heqingshan', 'again=1').replace(/#.*/, '#/pages/me/my-novels'))
  await isOn('/pages/me/account-closure')

  // This start doesn't hear that the account is being closed, and shows its welcome meanwhile.
  await service.fail({ path: '/api/v1/account-closure', does: 'refuse', status: 503, times: 1 })
  await page.goto(page.url().replace(/#.*/, ''))
  await isOn('/pages/me/account-closure')
  await tap('取消注销')
  await page.getByText('已取消注销').waitFor()
  await tap('返回')
  await page.getByLabel('手机号', { exact: true }).fill(PHONE)
  await tap('获取验证码')
  await tap('同意并获取验证码')
  await page.getByText('秒后可重发').waitFor()
  await page.getByLabel('验证码', { exact: true }).fill(await service.readSmsCode(PHONE))
  await page.locator('button[type=submit]').tap()
  await isOn('/pages/me/mine-home')
  await page.evaluate(() => (location.hash = '/pages/me/my-novels'))
  await page.getByRole('heading', { name: '父亲的算盘' }).waitFor()
})
