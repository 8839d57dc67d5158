/*
 * Follows somebody who asks to close their account and then calls it off, once after restarts of
 * the app and once after another account was signed in on the same phone. Both tests start with
 * openPhone, whose helpers act on one page and read SMS codes from its service. askToLeave ends on
 * the closure page, while signIn expects the login form to be open.
 */
import { expect, it } from 'vitest'
import { openApp } from './support/app'

const PHONE = '13800010004'
/**
 * expect.poll gives up after one second by default, which is short for a change of page that
 * follows several calls.
 */
const SLOW = { timeout: 10_000 }

async function openPhone() {
  const { page, service } = await openApp({ as: 'heqingshan', path: '/pages/me/account-security' })
  const tap = (name: string) => page.getByRole('button', { name }).last().tap()
  const isOn = (route: string) => expect.poll(() => page.url(), SLOW).toContain(`#${route}`)
  // The label must match exactly, since "验证码" is also a part of "短信验证码".
  const enterCode = async (label: string, phone = PHONE) =>
    page.getByLabel(label, { exact: true }).fill(await service.readSmsCode(phone))
  return {
    page,
    service,
    tap,
    isOn,
    async askToLeave() {
      await tap('账号注销')
      await tap('仍要注销')
      await tap('获取验证码')
      // The countdown shows that a code was asked for, so the service is read only after it.
      await page.getByText(/秒后重试/).waitFor()
      await enterCode('短信验证码')
      await tap('提交注销申请')
      await isOn('/pages/me/account-closure')
    },
    async signIn(phone = PHONE) {
      await page.getByLabel('手机号', { exact: true }).fill(phone)
      await tap('获取验证码')
      await tap('同意并获取验证码')
      await page.getByText('秒后可重发').waitFor()
      await enterCode('验证码', phone)
      await page.locator('button[type=submit]').tap()
    },
  }
}

it('lets somebody leave, think again after a restart, and find everything as it was', async () => {
  const { page, service, tap, isOn, askToLeave, signIn } = await openPhone()
  await askToLeave()

  // The changed query makes this a full load. The hash asks for the novels, yet the closure page
  // must come up.
  await page.goto(page.url().replace('as=heqingshan', 'again=1').replace(/#.*/, '#/pages/me/my-novels'))
  await isOn('/pages/me/account-closure')

  // This start doesn't hear that the account is being closed, and shows its welcome meanwhile.
  await service.fail({ path: '/api/v1/account-closure', does: 'refuse', status: 503, times: 1 })
  // Without a hash the address names no page, so the app has to find the closure page itself.
  await page.goto(page.url().replace(/#.*/, ''))
  await isOn('/pages/me/account-closure')
  await tap('取消注销')
  await page.getByText('已取消注销').waitFor()
  await tap('返回')
  await signIn()
  await expect.poll(() => page.url(), SLOW).toContain('#/pages/me/mine-home')
  await page.evaluate(() => (location.hash = '/pages/me/my-novels'))
  await page.getByRole('heading', { name: '父亲的算盘' }).waitFor()
})

it('lets somebody sign in to call their leaving off, also after somebody else was signed in on the phone', async () => {
  const { page, tap, isOn, askToLeave, signIn } = await openPhone()
  await askToLeave()
  await tap('返回')
  await isOn('/pages/consume/home')
  await page.evaluate(() => (location.hash = '/pages/auth/login'))
  await signIn('13800010005')
  await isOn('/pages/consume/home')
  await page.evaluate(() => (location.hash = '/pages/auth/login'))
  await signIn()
  await expect.poll(() => page.url(), SLOW).toContain('#/pages/me/account-closure')
  await tap('取消注销')
  await page.getByText('已取消注销').waitFor()
})
