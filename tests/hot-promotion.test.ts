/*
 * Buys a promotion for a video, first cancelling in the wallet and then paying, and checks in the
 * service's records that the order was paid.
 */
import { expect, it } from 'vitest'
import { openApp } from './support/app'

it('promotes a video from the me tab, given up in the wallet at first and paid there then', async () => {
  const size = { width: 360, height: 640 }
  const { page, service } = await openApp({ as: 'linwan', path: '/pages/me/mine-home', size })
  await service.call('POST', '/dev/finance', { funding: 'alipay_sandbox' })
  const named = (name: string) => page.getByRole('button', { name, exact: true })
  await page.getByRole('tab', { name: '视频', exact: true }).tap()
  await named('为《雨停之前别回头》上热门').tap()
  const pay = named('立即支付 ¥9.00')
  // A tap waits until the page has come.
  await pay.tap({ trial: true })
  // Measured before the tap, to show that the button neither moves nor changes its size when its
  // label does.
  const place = await pay.boundingBox()
  await pay.tap()
  expect(await named('正在支付…').boundingBox()).toEqual(place)
  await named('取消付款').tap()
  await page.getByText('支付结果暂未确认，请查询订单状态。').waitFor()

  await named('立即支付 ¥9.00').tap()
  await named('付款').tap()
  await page.getByRole('heading', { name: '订单详情' }).waitFor()
  // The page below has that price, too.
  await page.getByText('¥9.00').filter({ visible: true }).first().waitFor()
  const id = /id=([\w-]+)/.exec(page.url())?.[1]
  const { payments } = (await service.call('GET', '/dev/finance')) as { payments: { payableId: string }[] }
  // Despite two attempts, this order must have exactly one payment, and a captured one.
  expect(payments.filter(({ payableId }) => payableId === id)).toMatchObject([{ captured: true, channel: 'alipay' }])
})
