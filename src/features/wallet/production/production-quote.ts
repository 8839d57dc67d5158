/*
 * Asks the server what it costs to film one version of a story and turns the answer into the quote
 * that the purchase page works with. The answer goes through a schema, then decodeQuote ties it to
 * the version that was asked for, and toPackage weighs the offers one by one. A field that the
 * quote can do without becomes null when it makes no sense, while an answer that is unreadable or
 * meant for another version makes the whole request fail.
 */
import * as v from 'valibot'
import { getConsumerApiClient } from '@/api/consumer-auth'
import { decodeOrNull, nonEmpty, readableEntries, textOrEmpty } from '@/lib/decode'
import { fundsScopeOf, type FundsScope } from '../payments/payment-record'
import { isAmount, isCount, isPriceExplained, productionUnitLabel, type ProductionEdition } from './production-terms'

/**
 * Whole numbers from 0 up to the largest safe integer. Fractions, negative numbers and numbers
 * sent as text are turned down.
 */
const amount = v.custom<number>(isAmount)
// It may be missing, too.
const anything = v.optional(v.unknown())

const offerSchema = v.object({
  quoteToken: v.pipe(v.string(), v.regex(/^[\da-f]{64}$/)),
  packageId: nonEmpty,
  title: nonEmpty,
  sku: anything,
  description: textOrEmpty,
  unitPriceCnyMinor: amount,
  originalPriceCnyMinor: amount,
  priceCnyMinor: amount,
  wantCount: amount,
  wantDeductionMinor: amount,
  sponsorCount: amount,
  sponsorTotalMinor: amount,
  sponsorDeductionMinor: amount,
})

/**
 * The fields of unknown type can't make the decoding fail. decodeQuote judges them itself and puts
 * null where one is unusable.
 */
const quoteSchema = v.object({
  sourceVersionId: v.string(),
  pricingRevision: amount,
  edition: anything,
  unit: anything,
  fundsScope: anything,
  pendingOrderId: anything,
  quantity: anything,
  recommendedQuantity: anything,
  minimumQuantity: anything,
  items: readableEntries(offerSchema),
})

/** One way to have a story filmed, and what it costs now. */
export interface ProductionPackage {
  id: string
  /** Binds the price. */
  quoteToken: string
  title: string
  description: string
  recommended: boolean
  /** 0 where minutes are sold. */
  episodes: number
  /** In fen: what the buyer pays, and how it came about. */
  amountMinor: number
  /**
   * Unit price times quantity, before anything is deducted.
   */
  originalAmountMinor: number
  unitPriceMinor: number
  wantCount: number
  wantDeductionMinor: number
  sponsorCount: number
  /**
   * Passed on for display. The check of the price uses the deduction below, not this total.
   */
  sponsorTotalMinor: number
  sponsorDeductionMinor: number
}

export interface ProductionQuote {
  sourceVersionId: string
  /**
   * Goes into the order together with the package's token, so that both name the same pricing.
   */
  pricingRevision: number
  /**
   * Where this is null, quantity is null too and there are no packages.
   */
  edition: ProductionEdition | null
  /** Null as long as nobody can say how much there is to film. */
  quantity: number | null
  recommendedQuantity: number | null
  minimumQuantity: number | null
  /**
   * When it is null, the purchase falls back on the funds that the payment capability names.
   */
  fundsScope: FundsScope | null
  /** An order for this story that waits for its buyer. */
  pendingOrderId: string | null
  /**
   * Empty without a quantity, and also when no offer has a price that adds up.
   */
  packages: ProductionPackage[]
}

function decodeQuote(value: unknown, versionId: string): ProductionQuote | null {
  const wire = decodeOrNull(quoteSchema, value)
  // A failed decoding yields undefined here, which equals no version id, so this one test turns
  // away both unreadable answers and those for another version.
  if (wire?.sourceVersionId !== versionId) return null
  const { edition, pricingRevision, pendingOrderId } = wire
  // A number means nothing without its unit: 8 counts for a reader edition in episodes, but the
  // same 8 with the family edition and episodes gives null, and so no packages.
  const isSold = productionUnitLabel(edition, wire.unit) !== null && isCount(wire.quantity)
  const quantity = isSold && isCount(wire.quantity) ? wire.quantity : null
  // With a quantity of 10, a count of 8 is kept, while 0 and 12 become null. Without a quantity
  // there is nothing to compare with, so the count is dropped as well.
  const withinQuantity = (count: unknown): number | null =>
    quantity !== null && isCount(count) && count <= quantity ? count : null
  return {
    sourceVersionId: versionId,
    pricingRevision,
    quantity,
    edition: edition === 'family' || edition === 'reader' ? edition : null,
    recommendedQuantity: withinQuantity(wire.recommendedQuantity),
    minimumQuantity: withinQuantity(wire.minimumQuantity),
    fundsScope: fundsScopeOf(wire.fundsScope),
    pendingOrderId: typeof pendingOrderId === 'string' && pendingOrderId.trim() ? pendingOrderId : null,
    packages:
      quantity === null ? [] : wire.items.flatMap((offer) => toPackage(offer, quantity, edition === 'reader') ?? []),
  }
}

/**
 * Null takes a single offer out of the list, the others stay on sale.
 */
function toPackage(
  offer: v.InferOutput<typeof offerSchema>,
  quantity: number,
  hasEpisodes: boolean,
): ProductionPackage | null {
  const { packageId, quoteToken, title, description, sku, wantCount, sponsorCount, sponsorTotalMinor } = offer
  const { unitPriceCnyMinor: unitPrice, originalPriceCnyMinor: original, priceCnyMinor: payable } = offer
  const { wantDeductionMinor: wantDeduction, sponsorDeductionMinor: sponsorDeduction } = offer
  // For example 6800 fen × 10 = 68000, and 59400 + 3400 + 5200 = 68000, so the offer is kept. One
  // fen of difference and it isn't shown.
  if (!isPriceExplained({ unitPrice, quantity, original, payable, wantDeduction, sponsorDeduction })) return null
  return {
    id: packageId,
    quoteToken,
    title,
    description,
    wantCount,
    sponsorCount,
    sponsorTotalMinor,
    recommended: sku === 'production.reader.premium',
    episodes: hasEpisodes ? quantity : 0,
    amountMinor: payable,
    originalAmountMinor: original,
    unitPriceMinor: unitPrice,
    wantDeductionMinor: wantDeduction,
    sponsorDeductionMinor: sponsorDeduction,
  }
}

/** What it costs to have this version of a story filmed. Fails as the request does. */
export async function fetchProductionQuote(versionId: string): Promise<ProductionQuote> {
  const path = `/api/v1/production-quotes?sourceVersionId=${encodeURIComponent(versionId)}`
  const { data } = await getConsumerApiClient().request(path)
  const quote = decodeQuote(data, versionId)
  if (!quote) throw new Error('invalid_production_quote')
  return quote
}
