import { describeProductionOutcome } from '@/features/wallet/production/outcome/outcome-view'
import type { ProductionOrderStatus } from '@/features/wallet/production/production-orders'
import { productionPendingAmount, productionPriceRows } from '@/features/wallet/production/production-terms'
import { sampleOf } from '../screen-sample'

const terms = {
  ...{ edition: 'reader', unit: 'episodes', quantity: 10, recommendedQuantity: 8, pricingRevision: 1 },
  ...{ unitPriceCnyMinor: 3000, originalPriceCnyMinor: 30_000, priceCnyMinor: 23_300 },
  ...{ wantDeductionMinor: 1500, sponsorDeductionMinor: 5200 },
}
const shell = { bodyMode: 'overlay', insetTop: 'chrome' } as const

function outcomeOf(state: string, paymentId: string | null = null) {
  const order: ProductionOrderStatus = {
    ...{ orderId: 'o', state, paymentId, cancellationConfirmed: false, lastReason: null, packageTitle: '标准定制' },
    ...{ amountMinor: terms.priceCnyMinor, priceRows: productionPriceRows(terms) },
    pendingAmountMinor: productionPendingAmount(state, paymentId, terms),
  }
  const payment = { paymentId: 'p', state: 'succeeded', providerReference: '4200001234567890', amountMinor: 23_300 }
  return describeProductionOutcome('o', { order, payment: paymentId ? payment : null, fundsScope: 'sandbox' })
}
const given = { title: '专业承制购买', primaryLabel: '查看承制订单' }

export default {
  PurchaseOutcomeScreen: sampleOf(() => import('@/features/wallet/production/outcome/PurchaseOutcomeScreen.vue'), {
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
