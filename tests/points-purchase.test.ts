/*
 * Pays for points in a wallet, reloads the page before it has learned of the payment, and checks
 * that the next tap on the button reports the points instead of opening the wallets. The service
 * plays the wallet and holds back the answer that would tell the page.
 */
import { expect, it } from 'vitest'
import { DOUBLE_TAP_MS } from '@/lib/double-tap'
import { openApp } from './support/app'

interface Books {
  payments: { paymentId: string; captured: boolean; payableType: string }[]
}

it('tells whoever was killed in the wallet that they have paid, before it asks for a wallet again', async () => {
  const path = '/pages/me/points-buy'
  const { page, service } = await openApp({ as: 'chenmo', path })
  const readPayments = async () => {
    const { payments } = (await service.call('GET', '/dev/finance')) as unknown as Books
    return payments.filter(({ payableType }) => payableType === 'point_order')
  }
  await service.call('POST', '/dev/finance', { funding: 'multi' })
  const buy = page.getByRole('button', { name: /^确认支付 ¥/ })
  const wallets = page.getByRole('dialog', { name: '选择支付方式' })
  await buy.tap()
  // A tap right after the sheet has come counts as the second of two on the button below it.
  await page.waitForTimeout(DOUBLE_TAP_MS)
  await wallets.getByRole('button', { name: '确认支付' }).tap()
  await page.getByRole('button', { name: '付款', exact: true }).waitFor()
  const before = (await readPayments()).filter(({ captured }) => captured).length
  // The newest payment for points is the one that the wallet is waiting for.
  const open = (await readPayments()).at(-1)

  // The payment is marked as paid behind the page's back, and the late answer is set up before the
  // reload. So the tap on the button comes while the page may still be waiting to hear of the
  // money.
  await service.call('POST', '/dev/payments', { paymentId: open?.paymentId, isPaid: true })
  await service.call('POST', '/dev/faults', {
    path: '/api/v1/point-orders/*/reconcile',
    does: 'answer-late',
    delayMs: 1500,
  })
  await page.reload()
  await buy.tap()
  await page.getByText('积分已到账。如仍需购买，请再次确认。').waitFor()
  // Exactly one more captured payment than before: the second tap has not paid again.
  expect([await wallets.isVisible(), (await readPayments()).filter(({ captured }) => captured).length]).toEqual([
    false,
    before + 1,
  ])
  // Once they have read it, they can buy anew.
  await page.waitForTimeout(1200)
  await buy.tap()
  await wallets.waitFor()
})
