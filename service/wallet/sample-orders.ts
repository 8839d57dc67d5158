/*
 * Puts together the finance state that a world starts with: point orders made from
 * samplePurchases, the other sample orders, and one list of all their payments. The payments are
 * the same objects that the orders hold, so a change made through either list shows in both. Each
 * call builds new orders, with ages counted back from the present moment.
 */
import { findSamplePerson } from '../people'
import { orderNoOf, PACKAGES, type Finance, type KeptPointOrder } from './finance'
import { sampleProductions } from './production/sample-productions'
import { samplePromotions } from './promotion/sample-promotions'
import { samplePayment } from './sample-payments'
import { packageOf, samplePurchases } from './sample-purchases'
import { sampleSponsorships } from './sample-sponsorships'
import { sampleWithdrawals } from './withdrawals/sample-withdrawals'

const DAY_MS = 24 * 3_600_000

/**
 * An order and its payment can end differently: a refunded purchase keeps a succeeded order, and a
 * replaced one is cancelled while its payment has failed. Each fate in samplePurchases needs an
 * entry here.
 */
const STATES = {
  paid: { order: 'succeeded', payment: 'succeeded' },
  refunded: { order: 'succeeded', payment: 'refunded' },
  failed: { order: 'failed', payment: 'failed' },
  replaced: { order: 'cancelled', payment: 'failed' },
  awaiting: { order: 'pending', payment: 'pending' },
} as const

/**
 * The index picks the channel and goes into the order number, so moving an entry in
 * samplePurchases changes both.
 */
function makeOrder(purchase: (typeof samplePurchases)[number], index: number): KeptPointOrder {
  const { orderId, daysAgo, fate } = purchase
  const [offer, ownerId] = [packageOf(purchase), findSamplePerson('linwan')?.userId ?? '']
  const createdAtMs = Date.now() - daysAgo * DAY_MS
  const [fundsScope, amountMinor] = ['real' as const, offer.priceCnyMinor]
  const channel = index % 2 === 0 ? 'wechat' : 'alipay'
  const payable = { ownerId, payableType: 'point_order', payableId: orderId, channel, fundsScope, amountMinor } as const
  const payment = samplePayment(payable, createdAtMs, STATES[fate].payment)
  return {
    orderId,
    ownerId,
    offer,
    fundsScope,
    createdAtMs,
    payment,
    key: orderId,
    state: STATES[fate].order,
    orderNo: orderNoOf('PT', createdAtMs, index),
    ...(fate === 'replaced' && { replacementOrderId: 'points-order-replacement' }),
  }
}

export function createFinance(): Finance {
  // The map also hands makeOrder the index it needs.
  const orders = samplePurchases.map(makeOrder)
  const [productions, promotions, sponsorships] = [sampleProductions(), samplePromotions(), sampleSponsorships()]
  // Some promotions have no payment; the empty array makes flatMap drop them instead of leaving
  // undefined in the list.
  const payments = [...orders, ...productions, ...promotions, ...sponsorships].flatMap(({ payment }) => payment ?? [])
  return {
    funding: 'multi',
    closedChannels: [],
    packages: PACKAGES,
    keepsOrdersCreated: false,
    isProviderSilent: false,
    orders,
    payments,
    sponsorships,
    productions,
    pricingRevision: 1,
    unpaidPromotions: 'reserved',
    promotions,
    withdrawals: sampleWithdrawals(),
    wants: new Map(),
    storeTokens: new Map(),
    storeTransactions: [],
  }
}
