/*
 * Builds sample props for the production order page and the purchase outcome page by running
 * made-up orders through the wallet feature's own functions. `orderOf` produces the detail item
 * and `outcomeOf` the outcome view, both pricing from the shared `terms`. States then spread these
 * results and add flags or messages for the moment being shown.
 */
import { describeProductionOutcome } from '@/features/wallet/orders/production/production-outcome-view'
import { toProductionDetail } from '@/features/wallet/orders/production-detail'
import type { ProductionOrderStatus } from '@/features/wallet/production/production-orders'
import { productionPendingAmount, productionPriceRows } from '@/features/wallet/production/production-terms'
import { LONG_TITLE } from '../sample-works'
import { sampleOf } from '../screen-sample'

/**
 * Amounts are in minor units and must balance: 10 episodes at 3000 make 30,000, and taking off
 * 1500 and 5200 leaves 23,300. The payments below repeat that 23,300 as a literal, so a price
 * change has to reach them too.
 */
const terms = {
  edition: 'reader',
  unit: 'episodes',
  quantity: 10,
  recommendedQuantity: 8,
  pricingRevision: 1,
  unitPriceCnyMinor: 3000,
  originalPriceCnyMinor: 30_000,
  priceCnyMinor: 23_300,
  wantDeductionMinor: 1500,
  sponsorDeductionMinor: 5200,
}
const shell = { bodyMode: 'overlay', insetTop: 'chrome' } as const

/**
 * The order state and the payment vary independently. `paymentId` decides whether a payment
 * exists, and that payment has always succeeded, so `outcomeOf('awaiting_payment', 'p')` describes
 * money received for an order that has not moved on yet. Price rows and pending amount are derived
 * from `terms` instead of being typed in.
 */
function outcomeOf(state: string, paymentId: string | null = null) {
  const order: ProductionOrderStatus = {
    orderId: 'o',
    state,
    paymentId,
    cancellationConfirmed: false,
    lastReason: null,
    packageTitle: '标准定制',
    amountMinor: terms.priceCnyMinor,
    priceRows: productionPriceRows(terms),
    pendingAmountMinor: productionPendingAmount(state, paymentId, terms),
  }
  // The id is fixed, so callers that want a payment pass `'p'` to keep the order and payment
  // pointing at each other.
  const payment = { paymentId: 'p', state: 'succeeded', providerReference: '4200001234567890', amountMinor: 23_300 }
  return describeProductionOutcome('o', { order, payment: paymentId ? payment : null, fundsScope: 'sandbox' })
}
const given = { title: '专业承制购买', primaryLabel: '查看承制订单' }

/** An order as its own page shows it. */
function orderOf(state: string, more: object = {}) {
  // Every state except `awaiting_payment` counts as paid and brings a captured payment and a
  // consultant. An unpaid ending such as a cancelled order would need those overridden through
  // `more`.
  const isPaid = state !== 'awaiting_payment'
  const payment = {
    paymentId: 'p',
    payableId: 'o',
    payableType: 'production_order',
    channel: 'wechat',
    fundsScope: 'real',
    state: 'succeeded',
    captured: true,
    amountMinor: 23_300,
    refundedMinor: 0,
    paidAt: '2026-12-24T01:05:00Z',
    providerReference: '4200001234567890',
  }
  // When `isPaid` is false, the conditional spread adds nothing, so the payment keys are absent,
  // not null. `more` comes last and can remove defaults, as `withoutStory` does by passing a null
  // story and consultant.
  const item = toProductionDetail({
    orderId: 'o',
    orderNo: 'PD202612240905001234',
    state,
    createdAt: '2026-12-24T01:02:00Z',
    sourceVersionId: 'v',
    storyAssetId: 's',
    packageSnapshot: { ...terms, title: '标准定制' },
    story: { sourceVersionId: 'v', title: LONG_TITLE, releaseId: 'r', availability: 'available' },
    ...(isPaid && { paymentId: 'p', payment }),
    consultantAssigned: isPaid,
    consultant: isPaid ? { name: '周宁', maskedPhone: '138****0620' } : null,
    ...more,
  })
  return { item }
}

/**
 * In the outcome states, `open` and `confirming` use the same order state and differ only by the
 * payment. `loading` and `failed` both describe a null reading, so the `loading` flag is what
 * separates them.
 */
export default {
  ProductionOrderDetailScreen: sampleOf(
    () => import('@/features/wallet/orders/production/ProductionOrderDetailScreen.vue'),
    {
      route: 'pages/me/production-order-detail',
      shell,
      states: {
        filming: orderOf('in_production'),
        open: orderOf('awaiting_payment'),
        unclear: {
          ...orderOf('awaiting_payment'),
          actionNeedsRead: true,
          actionMessage: '暂时无法核对处理结果，请刷新订单状态。',
        },
        'payment unclear': {
          ...orderOf('awaiting_payment'),
          unclear: true,
          actionMessage: '支付结果暂未确认，请刷新订单状态。',
        },
        paying: { ...orderOf('awaiting_payment'), step: 'pay' },
        refreshing: { ...orderOf('awaiting_payment'), actionNeedsRead: true, loading: true },
        withoutStory: orderOf('paid', { story: null, consultant: null, lastReason: 'refund_pending' }),
        loading: { item: null, loading: true },
        failed: { item: null, message: '暂时无法读取这笔订单，请重试。' },
      },
    },
  ),
  PurchaseOutcomeScreen: sampleOf(() => import('@/features/wallet/orders/production/PurchaseOutcomeScreen.vue'), {
    route: 'pages/me/pro-production-success',
    shell,
    states: {
      paid: { ...given, ...outcomeOf('paid', 'p') },
      open: { ...given, ...outcomeOf('awaiting_payment') },
      confirming: { ...given, ...outcomeOf('awaiting_payment', 'p') },
      cancelled: { ...given, ...outcomeOf('cancelled') },
      loading: { ...given, ...describeProductionOutcome('o', null), loading: true },
      failed: { ...given, ...describeProductionOutcome('o', null) },
    },
  }),
}
