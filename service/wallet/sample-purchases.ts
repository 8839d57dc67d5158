/*
 * Keeps the list of purchases from which both the point orders and the points postings are made,
 * so that the two agree. A refunded purchase still counts as credited on its day, because the
 * postings take its points back in a line of their own.
 */
import { PACKAGES, type PointPackage } from './finance'

interface SamplePurchase {
  orderId: string
  /**
   * Compared for equality with a whole number of days, so a fraction would never be credited.
   */
  daysAgo: number
  packageId: string
  fate: 'paid' | 'refunded' | 'failed' | 'replaced' | 'awaiting'
}

/** What 林晚 has bought, or has tried to buy. */
export const samplePurchases: readonly SamplePurchase[] = [
  { orderId: 'points-order-first', daysAgo: 39, packageId: 'points-300', fate: 'paid' },
  { orderId: 'points-order-second', daysAgo: 26, packageId: 'points-300', fate: 'paid' },
  { orderId: 'points-order-refunded', daysAgo: 12, packageId: 'points-60', fate: 'refunded' },
  { orderId: 'points-order-replaced', daysAgo: 8, packageId: 'points-300', fate: 'replaced' },
  { orderId: 'points-order-replacement', daysAgo: 8, packageId: 'points-1200', fate: 'paid' },
  { orderId: 'points-order-failed', daysAgo: 3, packageId: 'points-60', fate: 'failed' },
  { orderId: 'points-order-awaiting', daysAgo: 0, packageId: 'points-1200', fate: 'awaiting' },
]

export function packageOf({ packageId }: SamplePurchase): PointPackage {
  const found = PACKAGES.find((one) => one.packageId === packageId)
  // A mistyped packageId stops the set-up here rather than giving an order without an offer.
  if (!found) throw new Error(`Nobody sells ${packageId}`)
  return found
}

/** What was credited on a day. */
export const listSamplePurchases = (daysAgo: number): PointPackage[] =>
  samplePurchases
    .filter((purchase) => purchase.daysAgo === daysAgo && ['paid', 'refunded'].includes(purchase.fate))
    .map(packageOf)
