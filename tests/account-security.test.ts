/*
 * Plays through what ends a session: a device that is revoked, a change of phone number and a new
 * password. Several phones are opened with the same account and meet the first one, so what one
 * does is felt by the others at their next request. Codes are read from the service instead of
 * from a real message, and each must be asked for before it is read.
 */
import { expect, it } from 'vitest'
import { tapAfterSheet } from './support/after-sheet'
import { openApp, type OpenedApp } from './support/app'

const SECURITY = '/pages/me/account-security'
const OLD = '13800010001'
const NEW = '13900007777'

const button = ({ page }: OpenedApp, name: string) => page.getByRole('button', { name })

/**
 * The countdown shows that the code was requested; only then is it read from the service. Pages
 * left behind stay in the document as inert ones, hence the field is looked for on the page that
 * is not.
 */
async function enterCode(phone: OpenedApp, number: string): Promise<void> {
  await button(phone, '获取验证码').tap()
  await button(phone, '秒后可重发').waitFor()
  await phone.page.locator('.page:not([inert]) [name=one-time-code]').fill(await phone.service.readSmsCode(number))
}

async function expectSignedOut({ page }: OpenedApp): Promise<void> {
  await page.getByText('登录已失效，请重新登录。').waitFor()
}

it('leaves an account to whoever has the number: others are signed out, and the old number opens a new one', async () => {
  const own = await openApp({ as: 'linwan', path: SECURITY })
  const old = await openApp({ as: 'linwan', path: SECURITY, meets: own, size: { width: 360, height: 640 } })
  await button(old, '更换手机号 138').waitFor()
  const lost = await openApp({ phone: 'harmony', as: 'linwan', path: SECURITY, meets: own })

  await button(lost, '登录设备管理 5 条登录记录').waitFor()
  await button(own, '登录设备管理').tap()
  const device = own.page.getByRole('listitem').filter({ hasText: 'Pad 7' })
  await device.getByRole('button', { name: '撤销此设备' }).tap()
  // The entry has to be gone before the other phone is touched, or its tap could come before the
  // revocation.
  await device.waitFor({ state: 'detached' })
  await button(lost, '登录设备管理').tap()
  await expectSignedOut(lost)

  await own.page.goBack()
  await button(own, '更换手机号').tap()
  await enterCode(own, OLD)
  await button(own, '下一步').tap()
  await own.page.getByRole('textbox', { name: '新手机号' }).fill(NEW)
  await enterCode(own, NEW)
  await button(own, '完成更换').tap()
  await tapAfterSheet(button(own, '返回账号与安全'))
  // The middle digits are masked: 13900007777 is shown as 139****7777.
  await button(own, '更换手机号 139****7777').waitFor()

  await button(old, '登录设备管理').tap()
  await expectSignedOut(old)
  await old.page.getByLabel('手机号', { exact: true }).fill(OLD)
  await old.page.getByRole('checkbox').tap()
  await enterCode(old, OLD)
  await old.page.locator('button[type=submit]').tap()
  await old.page.getByText('当前设备', { exact: true }).waitFor()
  // The first account had five sign-ins. A single one here shows that the old number has opened
  // another account instead of returning to it.
  expect(await old.page.getByRole('listitem').count()).toBe(1)
})

it('says that a new password was set, though it has ended the session, and leads to the sign-in', async () => {
  const own = await openApp({ as: 'linwan', path: '/pages/me/reset-password' })
  await enterCode(own, OLD)
  const fields = own.page.locator('.page:not([inert]) input[type=password]')
  for (const field of await fields.all()) await field.fill('rain2026umbrella')
  await button(own, '确认重设').tap()
  await own.page.getByText('密码已重设').waitFor()
  await tapAfterSheet(button(own, '去登录'))
  await expect.poll(() => own.page.getByLabel('手机号', { exact: true }).isVisible()).toBe(true)
})
