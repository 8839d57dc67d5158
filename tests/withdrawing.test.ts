/*
 * Follows a withdrawal to its refusal and then to one whose outcome the app cannot learn at first,
 * and checks that a hanging account request does not trap anybody on the earnings page. What was
 * really paid out is read from the back end, not from the page.
 */
import { expect, it } from 'vitest'
import { openApp } from './support/app'

it('refuses money, pays out less of it, and tells so after a lost answer and a restart', async () => {
  const { page, service } = await openApp({ as: 'linwan', path: '/pages/me/earnings-center' })
  const press = (name: string) => page.getByRole('button', { name, exact: true }).last().tap()
  await press('申请提现')
  await page.getByRole('button', { name: /全部提现/ }).tap()
  await press('提交申请')
  await page.getByText('本次提现未通过审核，请核对账号信息后再申请').waitFor()

  // The two faults belong together: the answer to the request is lost, and so is each question
  // about it. The app is left not knowing until both are cleared, which happens before the
  // restart.
  await service.fail({ path: '/api/v1/withdrawals', method: 'POST', does: 'drop-answer' })
  await service.fail({ path: '/api/v1/withdrawals/requests/*', does: 'drop-request' })
  await page.getByRole('button', { name: /^¥100 / }).tap()
  await press('提交申请')
  await page.getByRole('button', { name: '查询原申请', disabled: false }).waitFor()
  await service.clearFaults()
  await page.reload()
  // Nobody presses anything after the reload; the app has to find the open request and lead to its
  // record by itself.
  await expect.poll(() => page.url()).toContain('withdraw-record-detail?id=')
  await page.getByRole('group', { name: '提现详情' }).getByText('¥100.00').waitFor()
  const { withdrawals } = (await service.call('GET', '/dev/finance')) as { withdrawals: { amountMinor: number }[] }
  // Amounts are in hundredths, so ¥100.00 is 10,000. A request sent twice would give two entries.
  expect(withdrawals.filter(({ amountMinor }) => amountMinor === 10_000)).toHaveLength(1)
})

it('can be left before it is known whose money it is', async () => {
  const { page, service } = await openApp({ as: 'linwan', path: '/pages/me/points-center' })
  await page.getByRole('heading', { name: '积分中心' }).waitFor()
  // Set once the points page is up, so that it is the earnings page that opens without an answer.
  await service.fail({ path: '/api/v1/auth/me', does: 'hang' })
  await page.evaluate(() => void (location.hash = '/pages/me/earnings-center'))
  await page.getByRole('heading', { name: '收益中心' }).waitFor()
  await page.getByRole('button', { name: '返回', exact: true }).last().tap()
  await expect.poll(() => page.url()).toContain('#/pages/me/points-center')
})
