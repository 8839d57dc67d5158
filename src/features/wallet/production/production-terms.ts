/*
 * Holds the rules for the terms of a production order: which edition goes with which unit, what
 * counts as an amount, and when a price adds up. The quote uses these checks before something is
 * sold, and the functions further down apply them to the stored terms of an order to produce texts
 * and amounts for display. Terms come in as unknown; whatever isn't a record is treated as an
 * empty one, which leads to null or an empty list instead of an error.
 */
import { isObjectRecord } from '@/lib/object-record'
import { formatYuan } from '../payments/money-texts'
import type { FactRow } from '../payments/order-details'
import { productionStateOf } from './production-states'

type Wire = Readonly<Record<string, unknown>>

export type ProductionEdition = 'family' | 'reader'
export const PRODUCTION_EDITIONS = {
  family: { label: '家庭版', unit: 'minutes', unitLabel: '分钟' },
  reader: { label: '读者版', unit: 'episodes', unitLabel: '集' },
} as const
const editionOf = (value: unknown) => (value === 'family' || value === 'reader' ? PRODUCTION_EDITIONS[value] : null)

/** Null for a pair that nobody sells. */
export function productionUnitLabel(edition: unknown, unit: unknown): string | null {
  const known = editionOf(edition)
  // For an unknown edition and a missing unit both sides are undefined and the comparison holds,
  // so the fallback to null is what keeps such a pair from getting a label.
  return known?.unit === unit ? (known?.unitLabel ?? null) : null
}

/** In fen. */
export const isAmount = (value: unknown): value is number => Number.isSafeInteger(value) && Number(value) >= 0
/**
 * Unlike an amount, a count can't be 0: there is no film of no episodes.
 */
export const isCount = (value: unknown): value is number => Number.isSafeInteger(value) && Number(value) > 0

interface Price {
  unitPrice: number
  quantity: number
  original: number
  wantDeduction: number
  sponsorDeduction: number
  payable: number
}

/** Nothing is charged that the parts of the price don't explain. */
export const isPriceExplained = (price: Price): boolean =>
  price.unitPrice * price.quantity === price.original &&
  price.original === price.payable + price.wantDeduction + price.sponsorDeduction

/**
 * Null as soon as one part is unusable or the sum doesn't work out, so callers get a whole price
 * or none.
 */
function readPrice(terms: Wire): Price | null {
  // Terms without deductions count as having deducted 0. The default covers a missing field but
  // not null, which isAmount then refuses.
  const { wantDeductionMinor: wantDeduction = 0, sponsorDeductionMinor: sponsorDeduction = 0 } = terms
  const { quantity, unitPriceCnyMinor: unitPrice, originalPriceCnyMinor: original, priceCnyMinor: payable } = terms
  if (!isCount(quantity) || !isAmount(unitPrice) || !isAmount(original) || !isAmount(payable)) return null
  if (!isAmount(wantDeduction) || !isAmount(sponsorDeduction)) return null
  const price = { unitPrice, quantity, original, wantDeduction, sponsorDeduction, payable }
  return isPriceExplained(price) ? price : null
}

/**
 * The minus sign is left out at 0, so that nothing looks deducted.
 */
const deducted = (fen: number): string => `${fen > 0 ? '−' : ''}${formatYuan(fen)}`

/** How a price came about, from the terms that an order was placed under. Nothing is guessed. */
export function productionPriceRows(terms: unknown): FactRow[] {
  const wire = isObjectRecord(terms) ? terms : {}
  const unit = productionUnitLabel(wire.edition, wire.unit)
  const price = readPrice(wire)
  if (!unit || !price) return []
  const { recommendedQuantity } = wire
  // Told just when it differs from what is priced: 8 recommended of 10 gets its own row, 10 of 10
  // doesn't.
  const isFewer = isCount(recommendedQuantity) && recommendedQuantity < price.quantity
  return [
    ...(isFewer ? [{ label: '推荐数量', value: `${recommendedQuantity} ${unit}` }] : []),
    { label: '计价数量', value: `${editionOf(wire.edition)?.label} · ${price.quantity} ${unit}` },
    { label: '承制单价', value: `${formatYuan(price.unitPrice)}/${unit}` },
    { label: '套餐原价', value: formatYuan(price.original) },
    { label: '助力抵扣', value: deducted(price.wantDeduction) },
    { label: '赞助抵扣', value: deducted(price.sponsorDeduction) },
  ]
}

/** What the buyer still has to pay, or to confirm when it is 0. Null when nothing waits for them. */
export function productionPendingAmount(state: unknown, paymentId: unknown, terms: unknown): number | null {
  const { priceCnyMinor, pricingRevision } = isObjectRecord(terms) ? terms : {}
  // An order that is paid, filmed, over or in an unknown state has nothing pending.
  if (productionStateOf(state).phase !== 'unpaid' || !isAmount(priceCnyMinor)) return null
  if (priceCnyMinor > 0) return priceCnyMinor
  // A free order still waits for a confirmation, but just as long as it has a pricing revision and
  // no payment has been started for it.
  return isCount(pricingRevision) && !paymentId ? 0 : null
}

/** "预计 8 集" */
export function productionEstimateLabel(terms: unknown): string | null {
  const { edition, unit, quantity, recommendedQuantity } = isObjectRecord(terms) ? terms : {}
  const label = productionUnitLabel(edition, unit)
  // The recommendation is at least 1 and may not exceed the quantity, so a quantity of 0 gives no
  // label either.
  const isKnown = isCount(recommendedQuantity) && isAmount(quantity) && recommendedQuantity <= quantity
  return label && isKnown ? `预计 ${recommendedQuantity} ${label}` : null
}

/**
 * A refunded or closed order counts as cancelled when the cancellation is confirmed with a strict
 * true; the state alone doesn't say why it ended.
 */
export function isProductionOrderCancelled(order: unknown): boolean {
  const { state, cancellationConfirmed } = isObjectRecord(order) ? order : {}
  return state === 'cancelled' || (cancellationConfirmed === true && (state === 'refunded' || state === 'closed'))
}
