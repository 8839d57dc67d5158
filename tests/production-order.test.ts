/*
 * An author buys a production from its purchase page, gives up in the wallet, tries again and
 * pays. The order is then opened and must show the amount and that it is paid.
 */
import { expect, it } from 'vitest'
import { openApp } from './support/app'

it('lets an author give up in the wallet that covers the app, pay there after all, and read how the order stands', async () => {
  const path = '/pages/me/pro-production-purchase?sourceVersionId=told-sewing-machine-v1'
  const { page, service } = await openApp({ as: 'heqingshan', isHurried: true, path })
  await service.call('POST', '/dev/finance', { funding: 'multi' })
  await page.reload()
  const press = (name: string) => page.getByRole('button', { name, exact: true }).tap()
  await press('立即购买')
  await press('取消付款')
  // Giving up leaves the result open instead of failing the order, and the same button must still
  // work.
  await page.getByText('支付结果暂未确认，请查询订单状态。').waitFor()
  await press('立即购买')
  await press('付款')
  await page.getByText('承制订单已支付').waitFor()
  await press('查看承制订单')
  await page.getByText('实付金额').waitFor()
  expect(await page.getByText('已付款', { exact: true }).count()).toBeGreaterThan(0)
})
