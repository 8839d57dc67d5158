import type { NovelReleaseDetail } from '@/features/consume/content/novel-release-detail'
import type { PaymentProviderCapability, WalletProvider } from '../../payments/payment-capability'
import type { PaymentMethodOption } from '../../payments/payment-methods'
import type { FundsScope } from '../../payments/payment-record'
import type { ProductionPackage, ProductionQuote } from '../production-quote'
import type { ProductionSubmission } from '../production-submissions'
import type { ProductionSource } from './production-source'

/** A version of a story; `storyId` is empty where only the version is known. */
export type StoryVersion = Pick<ProductionSource, 'storyId' | 'versionId'>

/**
 * How far an order is, as the page knows it.
 * - "made": here, and it can be paid.
 * - "halted": made here, but it can't be paid as it is.
 * - "paid": the server says so, and its own page has to tell it.
 * - "found": it was made earlier. Nothing is sold beside it.
 * - "filming": the story is being filmed under it, or has been.
 */
export type OrderStage = 'made' | 'halted' | 'paid' | 'found' | 'filming'

/** The order that the page stands on. */
export interface HeldOrder {
  id: string
  stage: OrderStage
  /** Friends' money that it counts on is gone: only another one can be paid. */
  isExpired: boolean
}

/** What the buyer wanted, as it was written down before it was sent. */
export interface NotedWish {
  key: string
  entry: ProductionSubmission
  /** It may have come to an order, and nobody could look. */
  isUnresolved: boolean
}

/** An order that can only be looked at, while nobody knows which funds are in use. */
export interface FoundOrder {
  orderId: string
  fundsScope: FundsScope
  idempotencyKey: string
}

/** "problem": why it doesn't go on. "failure": the same, and asking again may help. */
export interface Notice {
  kind: 'note' | 'problem' | 'failure'
  text: string
}

/** The stories are read for the first time, once more, or a further page of them. */
export type Listing = 'idle' | 'opening' | 'refreshing' | 'more'

/**
 * What all parts of the purchase page read. Each field is written by one of them, and whose it is stands in its `PurchaseOf`;
 * what is readonly here changes only through the core.
 */
export interface PurchaseRecord {
  readonly capability: PaymentProviderCapability
  readonly methods: readonly PaymentMethodOption[]
  method: WalletProvider

  listing: Listing
  readonly sources: readonly ProductionSource[]
  /** Of the stories that come after them. */
  readonly nextCursor: string | null
  readonly hasReadSources: boolean
  /** The story that was asked for isn't among them. */
  readonly isRequestMissing: boolean

  readonly versionId: string | null
  /** How readers know the chosen story. */
  detail: NovelReleaseDetail | null
  isReadingQuote: boolean
  readonly quote: ProductionQuote | null
  readonly packageId: string | null

  wish: NotedWish | null
  readonly order: HeldOrder | null
  isSubmitting: boolean
  /** What the orders below were looked up for. */
  lookedUp: StoryVersion | null
  foundOrders: readonly FoundOrder[]

  /** The one thing that the page tells its buyer. */
  readonly notice: Notice | null
}

/** The record as one part sees it: it writes the fields that it names, and reads all others. */
export type PurchaseOf<Own extends keyof PurchaseRecord> = Readonly<PurchaseRecord> & Pick<PurchaseRecord, Own>

export const sourceOf = (
  { sources }: Readonly<PurchaseRecord>,
  versionId: string | null,
): ProductionSource | undefined => sources.find((one) => one.versionId === versionId)

export const packageOf = ({ quote, packageId }: Readonly<PurchaseRecord>): ProductionPackage | undefined =>
  quote?.packages.find(({ id }) => id === packageId)

/** The page stands on an order that it hasn't made. That one's own page handles it, and nothing is sold here. */
export const isEarlier = ({ order }: Readonly<PurchaseRecord>): boolean =>
  order?.stage === 'found' || order?.stage === 'filming'
