/*
 * Turns one decoded order into what a page shows and decides from it: a phase, texts, a tone, and
 * whether to poll, refresh or pay. `describePointOrder` works out the wallet payment, then asks
 * `findRefund`, then `findEnd`, and falls back to `needs_review` when neither has an answer. The
 * other fields follow from that finding and the order itself. The order of the checks carries
 * meaning, since an earlier finding hides the later ones. Nothing is kept between calls.
 */
import type { FundsScope } from './payment-record'
import type { PointOrder } from './point-order'
import { isWalletProvider, type WalletProvider } from './wallets'

export type PointOrderPhase =
  | 'needs_review'
  | 'refunding'
  | 'refunded'
  | 'refund_closed'
  | 'succeeded'
  | 'replaced'
  | 'cancelled'
  | 'awaiting_payment'
  | 'failed'
  | 'pending'

/** The payment of an order that can still be made in a wallet. */
export interface PointOrderWalletPayment {
  orderId: string
  paymentId: string
  channel: WalletProvider
  expectedFundsScope: FundsScope
  expectedAmountMinor: number
}

export interface PointOrderStatusView {
  phase: PointOrderPhase
  wallet: PointOrderWalletPayment | null
  label: string
  kind: 'success' | 'blocked_by_env' | 'unknown-outcome'
  tone: 'success' | 'awaiting' | 'processing' | 'failed' | 'notice'
  heading: string
  description: string
  /** It may still change by itself. */
  polling: boolean
  refreshable: boolean
  /** Nobody can say yet how it ends. */
  isOpen: boolean
}

const OPEN = ['created', 'pending']
const STATES = [...OPEN, 'succeeded', 'failed', 'cancelled']
/**
 * A word missing here makes `isInNewState` true, and with it `isPointOrderOver`, so a payment
 * state that gets its own handling below has to be listed as well. A null payment state counts as
 * 'unknown', which is listed.
 */
const PAYMENT_STATES = [
  ...STATES,
  'unknown',
  'reconciling',
  'refunded',
  'partially_refunded',
  'chargeback',
  'provider_unavailable',
]
/**
 * Both fields are needed: when points were granted but their number couldn't be read,
 * `pointsGranted` is null and only `creditRecorded` tells of the credit.
 */
const hasNoCredit = (order: PointOrder): boolean => order.pointsGranted === null && !order.creditRecorded
const isUntouched = (order: PointOrder): boolean => hasNoCredit(order) && !order.refund && !order.appleRefundState

/** No payment was made for it yet. Only the payment's own state says so: an order may stay "created" until it is paid. */
export const isNeverCheckedOut = ({ paymentState, payment }: PointOrder): boolean =>
  (paymentState === 'created' || paymentState === 'provider_unavailable') && payment?.captured !== true

/** Only newer versions know how it stands. It may have been paid, so its buyer looks at it before they buy anew. */
const isInNewState = ({ state, paymentState }: PointOrder): boolean =>
  !(STATES.includes(state) && PAYMENT_STATES.includes(paymentState ?? 'unknown'))

/**
 * The order itself may still be 'created', but its payment must be 'pending'.
 */
export const isPointOrderAwaitingPayment = (order: PointOrder): boolean =>
  OPEN.includes(order.state) &&
  order.paymentState === 'pending' &&
  order.paymentId !== null &&
  order.amountMinor !== null &&
  order.paymentChannel !== 'apple' &&
  isUntouched(order)

/**
 * Compares raw server fields strictly: a missing `payableId` fails, while a missing `captured`
 * passes.
 */
const isPaymentOf = ({ orderId }: PointOrder, payment: Readonly<Record<string, unknown>>): boolean =>
  payment.payableId === orderId && payment.payableType === 'point_order' && payment.captured !== true

/** It failed without any money, so the same can be bought again against it. */
export function isRetryableFailedPointOrder(order: PointOrder): boolean {
  const { state, paymentState, replacementOrderId, payment, paymentId, fundsScope } = order
  if (state !== 'failed' || paymentState !== 'failed' || replacementOrderId || !isUntouched(order)) return false
  // Without a payment record the order's own fields decide; with one, the record has to agree.
  if (!payment) return true
  // A scope missing on either side counts as a match. Only two different ones, such as 'real' and
  // 'sandbox', conflict.
  const isSameScope = !fundsScope || !payment.fundsScope || payment.fundsScope === fundsScope
  const isSame = isPaymentOf(order, payment) && (!paymentId || payment.paymentId === paymentId) && isSameScope
  // A missing `refundedMinor` becomes NaN, and NaN > 0 is false, so it doesn't stand in the way; 5
  // or '5' does.
  return isSame && payment.state === 'failed' && !(Number(payment.refundedMinor) > 0)
}

function walletPaymentOf(order: PointOrder): PointOrderWalletPayment | null {
  const { orderId, paymentId, payment, paymentChannel, fundsScope, amountMinor } = order
  // The null checks repeat what `isPointOrderAwaitingPayment` has tested, because it returns a
  // plain boolean and TypeScript can't narrow the fields by it.
  if (!isPointOrderAwaitingPayment(order) || !payment || !paymentId || amountMinor === null) return null
  const { channel, fundsScope: expectedFundsScope } = payment
  if (!isWalletProvider(channel)) return null
  if (expectedFundsScope !== 'sandbox' && expectedFundsScope !== 'real') return null
  // Id and state must match exactly, while the other fields may be missing but not contradict the
  // order. With an `amountMinor` of 600, a record saying 600, null or nothing passes, and one
  // saying 500 leaves the order without a wallet.
  const isSame =
    isPaymentOf(order, payment) &&
    payment.paymentId === paymentId &&
    payment.state === 'pending' &&
    (paymentChannel === null || paymentChannel === channel) &&
    [undefined, null, 0].includes(payment.refundedMinor as number) &&
    [undefined, expectedFundsScope].includes(fundsScope) &&
    [undefined, null, amountMinor].includes(payment.amountMinor as number)
  return isSame ? { orderId, paymentId, channel, expectedFundsScope, expectedAmountMinor: amountMinor } : null
}

type Finding = Pick<PointOrderStatusView, 'phase' | 'label' | 'description'>
const found = (phase: PointOrderPhase, label: string, description: string): Finding => ({ phase, label, description })

const isPointOrderCredited = ({ state, paymentState, pointsGranted }: PointOrder): boolean =>
  state === 'succeeded' && paymentState === 'succeeded' && pointsGranted !== null

/** Refunds come first: an order that was credited and paid back isn't a success any more. */
function findRefund({ appleRefundState, paymentState, refund }: PointOrder): Finding | null {
  if (appleRefundState === 'recovered') {
    return found('needs_review', 'Apple 已退款，积分已回收', 'Apple 退款已记录，对应积分已回收。')
  }
  // Any other filled word lands here, including one that this version doesn't know.
  if (appleRefundState) {
    return found('needs_review', 'Apple 退款待核验', 'Apple 退款已记录，积分回收需要核验，请联系客服。')
  }
  // Stands before the refund's own state, so a payment under reconciliation is shown as such
  // whatever the refund says.
  if (paymentState === 'reconciling') {
    const text = '本笔交易存在退款或账务待核验事项，请联系客服；不会自动重复付款或退款。'
    return found('needs_review', '交易待人工核验', text)
  }
  switch (refund?.state) {
    case 'manual_review':
      return found('needs_review', '退款待人工处理', '退款需要人工核验，请联系客服。尚未确认的款项不会自动重复退款。')
    case 'pending':
      return found('refunding', '退款处理中', '原路退款正在核验，相关积分已暂时冻结，请勿重复提交。')
    case 'succeeded':
      // Refund and payment must agree: with a payment still at 'partially_refunded', the order
      // goes to review.
      return paymentState === 'refunded'
        ? found('refunded', '已退款', '原路退款已处理，对应积分已回收；资金到账情况以原支付账户为准。')
        : found('needs_review', '退款待核验', '退款结果尚未完全对齐，请联系工作人员核验。')
    case 'rejected':
      return found('refund_closed', '退款申请已结束', '本次退款申请已结束，未发起退款；积分余额以账本记录为准。')
    default:
      // Without a refund record the payment state alone may tell of money that went back. Null
      // hands the order on to `findEnd`.
      return ['refunded', 'partially_refunded', 'chargeback'].includes(paymentState ?? '')
        ? found('needs_review', '退款待核验', '退款已记录，积分回收状态待核验。')
        : null
  }
}

function findEnd(order: PointOrder, wallet: PointOrderWalletPayment | null, usual: string): Finding | null {
  const { state, paymentState, replacementOrderId, orderId, payment } = order
  if (isPointOrderCredited(order)) {
    return found('succeeded', '已到账', '服务端已确认支付完成，积分到账以账本记录为准。')
  }
  // A replacement id equal to the order's own is no new order, so such a one goes on to the check
  // for 'cancelled'.
  if (state === 'cancelled' && paymentState === 'failed' && ![null, orderId].includes(replacementOrderId)) {
    return found('replaced', '已改用新订单', '原订单已结束，请查看新订单状态。')
  }
  const isUnpaid = ['cancelled', 'failed', 'created', 'pending', 'unknown'].includes(paymentState ?? '')
  if (state === 'cancelled' && isUnpaid && hasNoCredit(order) && payment?.captured !== true) {
    const text = '订单已取消，未扣款、未发放积分。'
    const doubt = '订单已取消，未发放积分。付款记录以原支付渠道为准。'
    // Only a payment that is itself 'cancelled' gets the text that nothing was charged; for
    // 'failed' or 'unknown', say, the buyer is pointed to the payment channel's records.
    return found('cancelled', '已取消', paymentState === 'cancelled' ? text : doubt)
  }
  // An undefined `payment` means that the server sent no such field, so the order's own fields are
  // enough for this phase, though `wallet` stays null. A null or contradicting payment ends as
  // 'pending' below.
  if (wallet || (payment === undefined && isPointOrderAwaitingPayment(order))) {
    return found('awaiting_payment', '待付款', '')
  }
  if (isRetryableFailedPointOrder(order)) return found('failed', '支付失败', '本次支付未完成，请核对订单后再操作。')
  return OPEN.includes(state) && OPEN.includes(paymentState ?? '') ? found('pending', '待确认', usual) : null
}

const TONES: Partial<Record<PointOrderPhase, PointOrderStatusView['tone']>> = {
  succeeded: 'success',
  awaiting_payment: 'awaiting',
  pending: 'processing',
  failed: 'failed',
  cancelled: 'failed',
}
const HEADINGS: Partial<Record<PointOrderPhase, string>> = {
  succeeded: '积分已到账',
  awaiting_payment: '待付款',
  pending: '支付中',
  cancelled: '订单已取消',
  failed: '积分未到账',
}

function kindOf(phase: PointOrderPhase, order: PointOrder | undefined): PointOrderStatusView['kind'] {
  if (phase === 'failed' || phase === 'cancelled') return 'blocked_by_env'
  // A rejected refund leaves the points with the buyer, so a credited order still counts as a
  // success.
  const isClosedWithPoints = phase === 'refund_closed' && order !== undefined && isPointOrderCredited(order)
  return phase === 'succeeded' || phase === 'refunded' || isClosedWithPoints ? 'success' : 'unknown-outcome'
}

const ENDED_PAYMENTS = ['succeeded', 'failed', 'cancelled', 'refunded', 'provider_unavailable', 'reconciling']

function mayChange({ refund, appleRefundState, state, paymentState }: PointOrder): boolean {
  // An order with a refund isn't polled even while the refund is pending; `refreshable` still
  // holds for it.
  if (refund || appleRefundState) return false
  return !['succeeded', 'cancelled', 'failed'].includes(state) && !ENDED_PAYMENTS.includes(paymentState ?? '')
}

/** What a page tells of an order, or of one that could not be read. */
export function describePointOrder(order?: PointOrder): PointOrderStatusView {
  const usual = !order
    ? '订单读取失败；没有可验证的服务端订单或积分账本记录，因此不会显示到账成功。'
    : order.state === 'succeeded'
      ? '订单结果尚待核验，积分到账以账本记录为准。'
      : '支付结果确认后会在这里更新。'
  const wallet = order ? walletPaymentOf(order) : null
  // `known` is undefined without an order and null when neither finder fits. `isOpen` tests it
  // instead of the phase, so a 'needs_review' from `findRefund` isn't open, while the fallback
  // with the same phase is.
  const known = order && (findRefund(order) ?? findEnd(order, wallet, usual))
  const finding = known ?? found('needs_review', '待确认', usual)
  const { phase, label } = finding
  const tellsLabel = phase === 'replaced' || Boolean(order?.refund ?? order?.appleRefundState)
  return {
    ...finding,
    wallet,
    kind: kindOf(phase, order),
    tone: TONES[phase] ?? 'notice',
    heading: HEADINGS[phase] ?? (tellsLabel ? label : '交易结果待确认'),
    polling: !order || mayChange(order),
    refreshable: ['pending', 'needs_review', 'refunding'].includes(phase),
    isOpen: !known || ['awaiting_payment', 'pending', 'refunding'].includes(phase),
  }
}

/** Nobody can pay it any more, and it won't change by itself. */
export function isPointOrderSettled(order: PointOrder): boolean {
  const { polling, wallet } = describePointOrder(order)
  // `mayChange` already says no once the payment has 'succeeded', though the order may still be
  // 'pending'. Such an order has no polling and no wallet, and only this check keeps it from
  // counting as settled.
  const isCreditOnItsWay = order.paymentState === 'succeeded' && OPEN.includes(order.state)
  return !polling && !wallet && !isCreditOnItsWay
}

/** Whoever has seen it may buy anew. */
export const isPointOrderOver = (order: PointOrder): boolean => isPointOrderSettled(order) || isInNewState(order)
