import { createUuid } from '@/platform/random'
import type { EndedPurchase } from '../../payments/ended-purchase'
import type { WalletProvider } from '../../payments/payment-capability'
import type { FundsScope } from '../../payments/payment-record'
import type { PointOrder } from '../../payments/point-order'
import { checkoutPointOrder, fetchPointOrder } from '../../payments/point-order-checkout'
import { describePointOrder, isNeverCheckedOut } from '../../payments/point-order-status'
import { notePlacedOrder } from '../placed-orders'
import { clearOrderNote, NOT_ORDERED, writeOrderNote } from '../points-order-note'
import { cancelPointOrder, repeatCancel } from '../outcome/cancel-order'
import type { PointPackage } from '../point-packages'
import { createPointOrder } from './create-order'
import { describeEnd } from './ended-purchase'
import { readOrRecoverNote } from './recover-note'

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
  /** An earlier purchase has ended, and its buyer reads so first. Nothing was begun. */
  | { kind: 'ended'; ended: EndedPurchase }
  | { kind: 'left' }

/** The server has named no order for this key yet. */
interface OpenWish {
  kind: 'unordered'
  key: string
  /** Sent before, without an answer: an order may be there. */
  wasSent: boolean
}
interface PayableOrder {
  kind: 'payable'
  key: string
  orderId: string
}

export const UNCHECKED = '暂时无法核对购买信息，请稍后重试。'
const HAS_STATE = '订单已有支付状态，请查看订单。'
const OVER = ['cancelled', 'failed', 'replaced']

const newWish = (): OpenWish => ({ kind: 'unordered', key: `points-app-${createUuid()}`, wasSent: false })

function isPayable(order: PointOrder, { pack, fundsScope }: PurchaseWish): boolean {
  const isSameFunds = order.fundsScope === undefined || order.fundsScope === fundsScope
  return isSameFunds && order.originalPoints === pack.points && order.amountMinor === pack.amountMinor
}

/** The earlier wish comes first, if it may still be paid or nobody has told its buyer how it ended. */
async function findEarlierOrder(wish: PurchaseWish): Promise<OpenWish | PayableOrder | PurchaseEnd> {
  const note = await readOrRecoverNote(wish.isActive)
  if (!note) return newWish()
  const [key, packageId, orderId] = note
  const isSame = packageId === wish.pack.id
  if (orderId === NOT_ORDERED) return key && isSame ? { kind: 'unordered', key, wasSent: true } : newWish()
  const answer = await fetchPointOrder(orderId)
  if (!answer.ok && !answer.isGone) return { kind: 'refused', message: UNCHECKED }
  if (!answer.ok || OVER.includes(describePointOrder(answer.data).phase)) return newWish()
  const order = answer.data
  const ended = describeEnd(order)
  if (ended) return { kind: 'ended', ended }
  if (isNeverCheckedOut(order)) return isSame && isPayable(order, wish) ? { kind: 'payable', key, orderId } : newWish()
  if (!wish.isActive()) return { kind: 'left' }
  const left = await giveUp(order, wish, isSame)
  const paidMeanwhile = left && describeEnd(left)
  if (paidMeanwhile) return { kind: 'ended', ended: paidMeanwhile }
  // Nobody can pay it any more, and nobody has.
  const isOver = left?.paymentState === 'cancelled' && describePointOrder(left).phase === 'cancelled'
  return isOver ? newWish() : { kind: 'watch', orderId, message: HAS_STATE }
}

/**
 * Cancels it when its buyer has chosen another package or another wallet, or has cancelled it before and got no answer. Gives the
 * order after that, or null if it wasn't cancelled or nobody knows.
 */
async function giveUp(order: PointOrder, { route }: PurchaseWish, isSamePackage: boolean): Promise<PointOrder | null> {
  const { wallet } = describePointOrder(order)
  if (!wallet) return null
  // Test funds are no other wallet.
  const isSame = isSamePackage && (route === wallet.channel || route === 'sandbox')
  // A phone that can't write down that it cancels has sent nothing.
  const answer = isSame ? await repeatCancel(wallet) : await cancelPointOrder(wallet).catch(() => null)
  return answer?.kind === 'received' ? answer.order : null
}

/** Gives the order that can be paid now. */
async function makeOrder(wish: PurchaseWish, { key, wasSent }: OpenWish): Promise<PayableOrder | PurchaseEnd> {
  const { pack, failed } = wish
  const { orderId: failedId = '', paymentId = '' } = failed?.order ?? {}
  // A failed order is replaced once.
  const isReplacing = failed && (wasSent || failed.order.replacementOrderId === null)
  const replacement = isReplacing && {
    replacesFailedOrderId: failedId,
    expectedFailedPaymentId: paymentId ?? undefined,
    expectedAmountMinor: pack.amountMinor,
    expectedPoints: pack.points,
  }
  // Written before it is sent: if the answer is lost, the same wish stays one order.
  writeOrderNote([key, pack.id, NOT_ORDERED])
  const made = await createPointOrder({ packageId: pack.id, idempotencyKey: key, ...replacement }, wasSent)
  // Somebody else may hold the phone by now, and has a note of their own. A buyer who has only turned away goes on with what
  // stands in place of a failed order: that one can't be bought again.
  if (!wish.isActive()) return failed ? { kind: 'unknown', message: '' } : { kind: 'left' }
  if (!made.ok) {
    const { kind, message } = made
    // This key may be refused for good. Its order, if there is one, never got to a wallet.
    if (kind === 'refused') clearOrderNote(NOT_ORDERED)
    return kind === 'observe-original' ? { kind: 'watch', orderId: failedId, message } : { kind, message }
  }
  const { orderId } = made.order
  if (made.isUnpaid && isPayable(made.order, wish)) return { kind: 'payable', key, orderId }
  // Nobody can have paid an order that never got to a wallet. It ends by itself.
  if (made.isUnpaid) clearOrderNote(NOT_ORDERED)
  else writeOrderNote([key, pack.id, orderId])
  // Made before a restart, it may be long over, or of an earlier price.
  if (wasSent) return findOrder(wish)
  if (!made.isUnpaid) return { kind: 'watch', orderId, message: HAS_STATE }
  if (failed) return { kind: 'watch', orderId, message: '暂时无法确认订单套餐，请查看订单详情。' }
  return { kind: 'offer-changed', message: '套餐已更新，请重新选择并核对价格和积分。' }
}

async function findOrder(wish: PurchaseWish): Promise<PayableOrder | PurchaseEnd> {
  const found = await findEarlierOrder(wish)
  if (found.kind !== 'unordered') return found
  if (!wish.isActive()) return { kind: 'left' }
  const { failed } = wish
  const { key } = found
  return failed?.isSameOffer ? { kind: 'payable', key, orderId: failed.order.orderId } : makeOrder(wish, found)
}

/** One wish, one order, one payment: also after lost answers, and after the app was closed in between. */
export async function orderAndPay(wish: PurchaseWish): Promise<PurchaseEnd> {
  const found = await findOrder(wish)
  if (found.kind !== 'payable') return found
  if (!wish.isActive()) return { kind: 'left' }
  const { pack, route, fundsScope, failed, isActive } = wish
  const { key, orderId } = found
  const isRetry = failed?.order.orderId === orderId
  let isSent = false
  const outcome = await checkoutPointOrder(route, {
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
      notePlacedOrder(orderId, pack)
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
