import { createUuid } from '@/platform/random'
import type { OrderNote } from '../../payments/order-note'
import type { WalletProvider } from '../../payments/payment-capability'
import type { FundsScope } from '../../payments/payment-record'
import type { PointOrder } from '../../payments/point-order'
import {
  checkoutPointOrderAlipay,
  checkoutPointOrderSandbox,
  checkoutPointOrderWechat,
  fetchPointOrder,
} from '../../payments/point-order-checkout'
import { describePointOrder } from '../../payments/point-order-status'
import { clearOrderNote, readOrderNote, writeOrderNote } from '../order-note'
import type { PointPackage } from '../point-packages'
import { createPointOrder } from './create-order'
import { recoverOrderNote } from './recover-note'

export interface PurchaseWish {
  pack: PointPackage
  route: WalletProvider | 'sandbox'
  fundsScope: FundsScope
  /** A failed order: paid itself if nothing has changed, or else replaced. */
  failed?: { order: PointOrder; isSameOffer: boolean }
  /** False once the page is gone or hidden, or somebody else is signed in: nothing is begun then. */
  isActive(): boolean
}

export type PurchaseEnd =
  /** The order's own page tells the rest. */
  | { kind: 'watch'; orderId: string; message?: string }
  /** Nothing can have been paid. */
  | { kind: 'refused' | 'offer-changed'; message: string }
  /** An order may be there: the same wish goes on with it. */
  | { kind: 'unknown'; message: string }
  | { kind: 'left' }

interface PayableOrder {
  key: string
  /** '' until it was made. */
  orderId: string
  isKnownKey: boolean
}

export const UNCHECKED = '暂时无法核对购买信息，请稍后重试。'
const HAS_STATE = '订单已有支付状态，请查看订单。'
const OVER = ['cancelled', 'failed', 'replaced']
const CHECKOUTS = {
  wechat: checkoutPointOrderWechat,
  alipay: checkoutPointOrderAlipay,
  sandbox: checkoutPointOrderSandbox,
}

const newOrder = (): PayableOrder => ({ key: `points-app-${createUuid()}`, orderId: '', isKnownKey: false })

function isPayable(order: PointOrder, { pack, fundsScope }: PurchaseWish): boolean {
  const isSameFunds = order.fundsScope === undefined || order.fundsScope === fundsScope
  return isSameFunds && order.originalPoints === pack.points && order.amountMinor === pack.amountMinor
}

async function readOrRecoverNote({ isActive }: PurchaseWish): Promise<OrderNote | null> {
  try {
    return readOrderNote()
  } catch {
    const note = await recoverOrderNote()
    if (isActive()) writeOrderNote(note)
    return note
  }
}

/** The earlier wish comes first, if it may still be paid or nobody has told its buyer how it ended. */
async function findEarlierOrder(wish: PurchaseWish): Promise<PayableOrder | PurchaseEnd> {
  const [key = '', packageId = '', orderId = ''] = (await readOrRecoverNote(wish)) ?? []
  const isSame = packageId === wish.pack.id
  if (!orderId) return key && isSame ? { key, orderId, isKnownKey: true } : newOrder()
  const answer = await fetchPointOrder(orderId)
  if (!answer.ok && !answer.isGone) return { kind: 'refused', message: UNCHECKED }
  if (!answer.ok || OVER.includes(describePointOrder(answer.data).phase)) return newOrder()
  if (answer.data.state !== 'created') return { kind: 'watch', orderId, message: HAS_STATE }
  return isSame && isPayable(answer.data, wish) ? { key, orderId, isKnownKey: true } : newOrder()
}

/** Gives the order that can be paid now. */
async function makeOrder(wish: PurchaseWish, { key, isKnownKey }: PayableOrder): Promise<PayableOrder | PurchaseEnd> {
  const { pack, failed } = wish
  const { orderId: failedId = '', paymentId = '' } = failed?.order ?? {}
  // A failed order is replaced once.
  const isReplacing = failed && (isKnownKey || failed.order.replacementOrderId === null)
  const replacement = isReplacing && {
    replacesFailedOrderId: failedId,
    expectedFailedPaymentId: paymentId ?? undefined,
    expectedAmountMinor: pack.amountMinor,
    expectedPoints: pack.points,
  }
  // Written before it is sent: whatever becomes of the answer, the same wish stays one order.
  writeOrderNote([key, pack.id, ''])
  const made = await createPointOrder({ packageId: pack.id, idempotencyKey: key, ...replacement })
  // Somebody else may hold the phone by now, and has a note of their own. A buyer who has only turned away goes on with what
  // stands in place of a failed order: that one can't be bought again.
  if (!wish.isActive()) return failed ? { kind: 'unknown', message: '' } : { kind: 'left' }
  if (!made.ok) {
    const { kind, message } = made
    // This key may be refused for good. Its order, if there is one, never got to a wallet.
    if (kind === 'refused') clearOrderNote('')
    return kind === 'observe-original' ? { kind: 'watch', orderId: failedId, message } : { kind, message }
  }
  const { orderId } = made.order
  if (made.isUnpaid && isPayable(made.order, wish)) return { key, orderId, isKnownKey }
  // Nobody can have paid an order that never got to a wallet. It ends by itself.
  if (made.isUnpaid) clearOrderNote('')
  else writeOrderNote([key, pack.id, orderId])
  // Made before a restart, it may be long over, or of an earlier price.
  if (isKnownKey) return findOrder(wish)
  if (!made.isUnpaid) return { kind: 'watch', orderId, message: HAS_STATE }
  if (failed) return { kind: 'watch', orderId, message: '暂时无法确认订单套餐，请查看订单详情。' }
  return { kind: 'offer-changed', message: '套餐已更新，请重新选择并核对价格和积分。' }
}

async function findOrder(wish: PurchaseWish): Promise<PayableOrder | PurchaseEnd> {
  const found = await findEarlierOrder(wish)
  if ('kind' in found || found.orderId) return found
  if (!wish.isActive()) return { kind: 'left' }
  const { failed } = wish
  return failed?.isSameOffer ? { ...found, orderId: failed.order.orderId } : makeOrder(wish, found)
}

/** One wish, one order, one payment: also after lost answers, and after the app was closed in between. */
export async function orderAndPay(wish: PurchaseWish): Promise<PurchaseEnd> {
  const found = await findOrder(wish)
  if ('kind' in found) return found
  if (!wish.isActive()) return { kind: 'left' }
  const { pack, route, fundsScope, failed, isActive } = wish
  const { key, orderId } = found
  const isRetry = failed?.order.orderId === orderId
  let isSent = false
  const outcome = await CHECKOUTS[route]({
    orderId,
    isActive,
    expectedFundsScope: fundsScope,
    expectedAmountMinor: pack.amountMinor,
    ...(isRetry && {
      expectedRetryPackageId: pack.id,
      expectedRetryPoints: pack.points,
      expectedFailedPaymentId: failed.order.paymentId ?? undefined,
    }),
    onCheckoutRequest() {
      isSent = true
      writeOrderNote([key, pack.id, orderId])
    },
  })
  if (outcome.ok) return { kind: 'watch', orderId }
  const { kind, message } = outcome
  if (kind === 'price-changed' && (isRetry || !failed)) return { kind: 'offer-changed', message }
  if (!isSent) return { kind: failed && !isRetry ? 'unknown' : 'refused', message }
  // Where no wallet was opened, its buyer wonders why.
  return { kind: 'watch', orderId, ...(kind === 'blocked_by_env' && { message }) }
}
