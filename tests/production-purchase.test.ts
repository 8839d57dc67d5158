/*
 * Starts from a novel's page, chooses a size and a way to pay, gives up once in the wallet and
 * then pays. The service's own list of payments is compared with the order in the address, and the
 * way back has to lead to the order instead of a new sale.
 */
import { expect, it } from 'vitest'
import { openApp } from './support/app'

it("has an author's story filmed, paid in a wallet that covers the app, once given up and once paid", async () => {
  const path = '/pages/consume/novel-detail?releaseId=told-sewing-machine'
  const { page, service } = await openApp({ as: 'heqingshan', path })
  await service.call('POST', '/dev/finance', { funding: 'multi' })
  const press = (name: string) => page.getByRole('button', { name, exact: true }).tap()

  await press('做成视频')
  await page.getByRole('radio', { name: '标准定制，预计7集' }).tap()
  await page.getByRole('radio', { name: '微信支付' }).tap()
  await press('立即购买')
  await press('取消付款')
  await page.getByText('支付结果暂未确认，请查询订单状态。').waitFor()

  await press('立即购买')
  await press('付款')
  await page.getByText('已付款').first().waitFor()
  // Takes all that follows `orderId=`, so it has to be the last part of the address.
  const orderId = page.url().split('orderId=')[1]
  const { payments } = (await service.call('GET', '/dev/finance')) as { payments: Record<string, string>[] }
  // The whole list is compared: a payment left over from the attempt given up would be a second
  // entry and fail.
  expect(payments.filter(({ payableId }) => payableId === orderId).map(({ state }) => state)).toEqual(['succeeded'])

  // Nothing is sold on the way back.
  await page.getByText('返回', { exact: true }).tap()
  await page.getByRole('button', { name: /^视频已/ }).tap()
  await page.getByText('实付金额').waitFor()
})
