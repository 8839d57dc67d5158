/*
 * Tells the buyer how the purchase of a production stands: a kind for the page, a sentence,
 * headings and a list of facts. describeProductionOutcome works out once whether the order is open
 * and whether it is covered, and hands both to the helpers, so that kind, sentence and facts rest
 * on the same reading. An order that can't be read gets no facts, only a sentence that depends on
 * whether there was an id at all.
 */
import { formatYuan } from '../../payments/money-texts'
import { displayableReference, type FactRow } from '../../payments/order-details'
import type { FundsScope } from '../../payments/payment-record'
import type { PaymentStatus } from '../../payments/payment-status'
import type { ProductionOrderStatus } from '../../production/production-orders'
import { PRODUCTION_STATES, productionStateOf } from '../../production/production-states'

export type PurchaseOutcomeKind = 'success' | 'pending-action' | 'unknown-outcome' | 'blocked_by_env'

/** An order with what is known of its payment. */
export interface ProductionOutcome {
  order: ProductionOrderStatus
  payment: PaymentStatus | null
  fundsScope: FundsScope | null
}

const UNREADABLE = '暂时无法确认订单状态，请稍后查看我的订单。'

/** What the buyer of a production is told. Null: the order can't be read. */
export function describeProductionOutcome(orderId: string, outcome: ProductionOutcome | null) {
  const { order, payment = null, fundsScope } = outcome ?? {}
  // Open means that a pending amount is known and no payment has been begun. A pending amount of 0
  // counts as well, so a covered order stays open until it is confirmed.
  const isOpen = order !== undefined && order.pendingAmountMinor !== null && !order.paymentId
  // Only an exact 0 is covered; an amount that is null is unknown, not free.
  const isCovered = order?.amountMinor === 0 && !order.paymentId
  const kind = order ? kindOf(order, isOpen) : 'unknown-outcome'
  // A covered order has no payment, so it never gets the sandbox notice.
  const isTest = fundsScope === 'sandbox' && kind === 'success' && Boolean(order?.paymentId)
  const missing = orderId.trim() ? UNREADABLE : '未找到这笔订单，请从我的订单重新进入。'
  return {
    kind,
    detail: order ? sentenceOf(order, isOpen, isCovered) : missing,
    facts: order ? factsOf(order, payment, isOpen, isCovered) : [],
    sandboxNotice: isTest ? '本次为模拟测试，未扣真实资金。' : '',
    successHeading: isCovered ? '承制订单已确认' : '承制订单已支付',
    pendingHeading: isCovered ? '承制订单待确认' : '承制订单待支付',
  }
}

function kindOf({ state }: ProductionOrderStatus, isOpen: boolean): PurchaseOutcomeKind {
  if (state === 'paid') return 'success'
  if (isOpen) return 'pending-action'
  return state === 'cancelled' ? 'blocked_by_env' : 'unknown-outcome'
}

function sentenceOf({ state, lastReason }: ProductionOrderStatus, isOpen: boolean, isCovered: boolean): string {
  if (state === 'cancelled') {
    return lastReason === 'payment_provider_unavailable' ? '支付暂不可用，本次订单已取消。' : '订单已取消。'
  }
  if (isOpen) {
    return isCovered ? '承制费已全额抵扣。请在订单详情确认下单。' : '订单已创建。请在订单详情继续支付。'
  }
  // An unpaid order that gets here has a paymentId or no known pending amount, so its buyer is
  // warned not to pay twice.
  if (productionStateOf(state).phase === 'unpaid') return '支付结果确认中，请勿重复付款。你可以在我的订单中查看进度。'
  if (state !== 'paid') return '订单状态已更新，请在我的订单中查看详情。'
  return isCovered
    ? '承制订单已确认，你可以在我的订单中查看制作进度。'
    : '承制订单已付款，你可以在我的订单中查看后续制作进度。'
}

function stateLabelOf({ state }: ProductionOrderStatus, isOpen: boolean, isCovered: boolean): string {
  if (state === 'paid') return isCovered ? '已确认' : PRODUCTION_STATES.paid.label
  if (state === 'cancelled') return PRODUCTION_STATES.cancelled.label
  if (isOpen) return isCovered ? '待确认' : '待付款'
  // Whatever is neither paid, cancelled nor open ends here, so an accepted order reads 处理中 too.
  return '处理中'
}

/** What it costs is told only where the buyer has paid it or still has to. */
function factsOf(
  order: ProductionOrderStatus,
  payment: PaymentStatus | null,
  isOpen: boolean,
  isCovered: boolean,
): FactRow[] {
  const state = { label: '订单状态', value: stateLabelOf(order, isOpen, isCovered) }
  // Any other state ends with a single row, also an accepted order that has long been paid for.
  if (order.state !== 'paid' && !isOpen) return [state]
  const { amountMinor } = order
  const reference = displayableReference(payment?.providerReference)
  // Rows without a value are left out: an amount of null gives no row, while 0 is shown as ¥0.00.
  return [
    state,
    { label: '定制套餐', value: order.packageTitle ?? '—' },
    ...order.priceRows,
    ...(amountMinor === null ? [] : [{ label: isOpen ? '应付金额' : '支付金额', value: formatYuan(amountMinor) }]),
    ...(payment ? [{ label: '支付状态', value: payment.state === 'succeeded' ? '支付成功' : '确认中' }] : []),
    ...(reference ? [{ label: '支付交易号', value: reference }] : []),
  ]
}
