/*
 * Judges whether a failed point order may be bought again and sets it beside what is on offer now.
 * A fetched answer becomes a RetryOrder, whose refusal is empty when the purchase may go on;
 * otherwise the first check that objects supplies the text. The channel found for the order
 * decides whether it belongs to the phone's own store or to a wallet.
 */
import { formatPointCount, formatYuan } from '../../payments/money-texts'
import type { WalletProvider } from '../../payments/payment-capability'
import { viewPaymentRecord, type FundsScope, type PaymentChannel } from '../../payments/payment-record'
import type { PointOrder } from '../../payments/point-order'
import type { fetchPointOrder } from '../../payments/point-order-checkout'
import { describePointOrder, isRetryableFailedPointOrder } from '../../payments/point-order-status'
import { NOT_ORDERED, readOrderNote } from '../points-order-note'
import { priceOf, type PointPackage } from '../point-packages'

/** The failed order that somebody wants to buy again. */
export interface RetryOrder {
  /**
   * Null whenever the order couldn't be fetched; refusal then has a text.
   */
  order: PointOrder | null
  /** Why it can't be. */
  refusal: string
  /**
   * True when asking again may help. An order that is out of reach counts as read, because that
   * answer is final.
   */
  isUnread: boolean
}

export function judgeRetryOrder(
  answer: Awaited<ReturnType<typeof fetchPointOrder>>,
  fundsScope: FundsScope | null,
  isInStore = false,
): RetryOrder {
  if (answer.ok) return { order: answer.data, refusal: refusalOf(answer.data, fundsScope, isInStore), isUnread: false }
  return answer.unavailable
    ? { order: null, refusal: '这笔订单已不可访问。', isUnread: false }
    : { order: null, refusal: '暂时无法核对原订单，请稍后重试。', isUnread: true }
}

/** This phone has ordered anew in its place, and may not have heard the answer: that purchase goes on. */
function isReplacedHere({ replacementOrderId }: PointOrder): boolean {
  if (replacementOrderId === null) return false
  try {
    // The third entry of the note is the order id. NOT_ORDERED there also counts, since the
    // replacement may exist without its id having arrived.
    const notedId = readOrderNote()?.[2]
    return notedId === NOT_ORDERED || notedId === replacementOrderId
  } catch {
    // The page of the failed order leads to the one in its place.
    return false
  }
}

function refusalOf(order: PointOrder, fundsScope: FundsScope | null, isInStore: boolean): string {
  // Comes first, because a replaced order might not pass the checks below although its purchase is
  // still under way on this phone.
  if (!isInStore && isReplacedHere(order)) return ''
  if (!isRetryableFailedPointOrder(order)) {
    return describePointOrder(order).phase === 'succeeded'
      ? '原订单已支付并到账，请查看积分明细。'
      : '原订单状态已变化，请先查看订单详情。'
  }
  // A missing scope is refused even when the current one is null too: two unknowns don't count as
  // a match.
  if (!order.fundsScope || order.fundsScope !== fundsScope) {
    return '原订单的支付环境与当前不同或无法确认，请查看原订单。'
  }
  if (!order.paymentId && !isInStore) return '无法确认原支付记录，请查看订单。'
  const isFromStore = channelOf(order) === 'apple'
  // Both sides must agree: an Apple order is accepted in the store and refused outside it, and any
  // other channel the reverse.
  return isFromStore !== isInStore ? '当前客户端不支持原支付方式，请在原购买客户端重试。' : ''
}

/**
 * The payment record goes before the channel noted on the order, which serves when no record can
 * be viewed.
 */
export const channelOf = (order: PointOrder): PaymentChannel | null =>
  viewPaymentRecord(order.payment, order.orderId, 'point_order', order.paymentId)?.channel ?? order.paymentChannel

/**
 * The id alone isn't enough, as a package can change its points or price. An order with null
 * points or amount doesn't match a package that has them.
 */
const isSamePackage = (order: PointOrder, pack: PointPackage): boolean =>
  order.packageId === pack.id && order.originalPoints === pack.points && order.amountMinor === pack.amountMinor

export const isSameOffer = (order: PointOrder, pack: PointPackage, method: WalletProvider | null): boolean =>
  order.replacementOrderId === null && isSamePackage(order, pack) && channelOf(order) === method

/** Puts what was bought beside what would be bought now. */
export function compareOffer({ originalPoints, amountMinor }: PointOrder, pack: PointPackage): string {
  const points = originalPoints === null ? '积分数量未记录' : `${formatPointCount(originalPoints)} 积分`
  const price = amountMinor === null ? '' : ` · ${formatYuan(amountMinor)}`
  const now = `${formatPointCount(pack.points)} 积分 · ${priceOf(pack)}`
  return `原订单：${points}${price}。当前套餐：${now}。请核对后确认新购。`
}
