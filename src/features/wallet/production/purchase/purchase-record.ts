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
 * - "made": the buyer has placed it on this page, and can pay it.
 * - "halted": placed on this page, too, but its price has changed or its sponsorship has expired, so it can't be paid.
 * - "paid": the server says so. Its receipt opens in place of this page.
 * - "found": placed earlier. Its own page tells how it stands, and nothing is sold beside it.
 * - "filming": the story is being filmed under it, or has been.
 */
export type OrderStage = 'made' | 'halted' | 'paid' | 'found' | 'filming'

/** The order that the page stands on. */
export interface HeldOrder {
  id: string
  stage: OrderStage
  /** The sponsorship that lowered its price has changed or expired: the buyer has to cancel it and order anew. */
  isExpired: boolean
  /** Nobody knows yet whether it is paid. */
  isUnclear?: boolean
}

/** What the buyer wants, as the phone has noted it before the server was asked. */
export interface NotedWish {
  key: string
  entry: ProductionSubmission
  /** It may have led to an order: the server couldn't be asked yet. */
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
 * The state of the purchase page, which all its parts read. Each field has one writer: the part that names it in its
 * `PurchaseOf<…>`. Fields that are readonly here are written by `purchase-core.ts`.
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
export const hasEarlierOrder = ({ order }: Readonly<PurchaseRecord>): boolean =>
  order?.stage === 'found' || order?.stage === 'filming'
