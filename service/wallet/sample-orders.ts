import { findSamplePerson } from '../people'
import { orderNoOf, PACKAGES, type Finance, type KeptPointOrder } from './finance'
import { openPayment, type KeptPayment } from './payments'
import { packageOf, samplePurchases } from './sample-purchases'

const DAY_MS = 24 * 3_600_000

const STATES = {
  paid: { order: 'succeeded', payment: 'succeeded' },
  refunded: { order: 'succeeded', payment: 'refunded' },
  failed: { order: 'failed', payment: 'failed' },
  replaced: { order: 'cancelled', payment: 'failed' },
  awaiting: { order: 'pending', payment: 'pending' },
} as const

function makeOrder(purchase: (typeof samplePurchases)[number], index: number): KeptPointOrder {
  const { orderId, daysAgo, fate } = purchase
  const [offer, ownerId] = [packageOf(purchase), findSamplePerson('linwan')?.userId ?? '']
  const createdAtMs = Date.now() - daysAgo * DAY_MS
  const [fundsScope, amountMinor] = ['real' as const, offer.priceCnyMinor]
  const channel = index % 2 === 0 ? 'wechat' : 'alipay'
  const payment: KeptPayment = {
    ...openPayment({ ownerId, payableType: 'point_order', payableId: orderId, channel, fundsScope, amountMinor }),
    ...{ paymentId: `${orderId}-payment`, state: STATES[fate].payment, createdAtMs },
    ...(['paid', 'refunded'].includes(fate) && { paidAtMs: createdAtMs }),
    refundedMinor: fate === 'refunded' ? amountMinor : 0,
  }
  return {
    ...{ orderId, ownerId, offer, fundsScope, createdAtMs, payment, key: orderId, state: STATES[fate].order },
    orderNo: orderNoOf('PT', createdAtMs, index),
    ...(fate === 'replaced' && { replacementOrderId: 'points-order-replacement' }),
  }
}

export function createFinance(): Finance {
  const orders = samplePurchases.map(makeOrder)
  const payments = orders.flatMap(({ payment }) => payment ?? [])
  return {
    ...{ funding: 'multi', closedChannels: [], packages: PACKAGES, orders, payments, sponsorships: [] },
    ...{ wants: new Map(), storeTokens: new Map(), storeTransactions: [] },
  }
}
