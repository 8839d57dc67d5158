import { shallowReactive } from 'vue'
import { apiBaseUrl } from '@/api/service-runtime'
import { getConsumerLoginIdentity } from '@/features/account/login-identity'
import type { NovelReleaseDetail } from '@/features/consume/content/novel-release-detail'
import { whileSame } from '@/lib/while-same'
import {
  UNAVAILABLE_PAYMENT_CAPABILITY,
  type PaymentProviderCapability,
  type WalletProvider,
} from '../../payments/payment-capability'
import {
  listPaymentMethods,
  paymentMethodOptionsFor,
  readPaymentMethod,
  type PaymentMethodOption,
} from '../../payments/payment-methods'
import type { FundsScope } from '../../payments/payment-record'
import { isWalletPaymentClient } from '../../payments/wallet-hand-off'
import type { ProductionPackage, ProductionQuote } from '../production-quote'
import { productionSubmissionKey, type ProductionSubmission } from '../production-submissions'
import type { StoryFilm } from '../story-production'
import type { ProductionSource } from './production-source'

/** A version of a story; `storyId` is empty where only the version is known. */
export type StoryVersion = Pick<ProductionSource, 'storyId' | 'versionId'>

/** The order that the page stands on. */
export interface HeldOrder {
  id: string
  /** It was found, not made now: nothing is sold beside it. */
  isPending: boolean
  /** The server says so. Its own page has to tell it. */
  isPaid: boolean
  /** The story is being filmed under it, or has been. */
  isFilming: boolean
  /** It can't be paid as it is. */
  isHalted: boolean
  /** Friends' money that it counts on is gone: only another one can be paid. */
  isExpired: boolean
  /** An earlier wish may have come to an order, and nobody could look. */
  isUnresolved: boolean
  /** The wish, as it was written down. */
  submission: { key: string; entry: ProductionSubmission } | null
}
const NO_ORDER: HeldOrder = {
  id: '',
  isPending: false,
  isPaid: false,
  isFilming: false,
  isHalted: false,
  isExpired: false,
  isUnresolved: false,
  submission: null,
}

/** An order that can only be looked at, while nobody knows which funds are in use. */
export interface FoundOrder {
  orderId: string
  fundsScope: FundsScope
  idempotencyKey: string
}

export interface PurchaseState {
  capability: PaymentProviderCapability
  methods: readonly PaymentMethodOption[]
  method: WalletProvider
  sources: readonly ProductionSource[]
  /** Of the stories that come after them. */
  nextCursor: string
  hasReadSources: boolean
  /** The story that was asked for isn't among them. */
  isRequestMissing: boolean
  versionId: string
  detail: NovelReleaseDetail | null
  quote: ProductionQuote | null
  /** Asking again may help. */
  hasQuoteFailed: boolean
  packageId: string
  order: HeldOrder
  /** What the orders below were looked up for. */
  lookedUp: StoryVersion | null
  foundOrders: readonly FoundOrder[]
  message: string
  error: string
  /** Nothing was ever read. */
  isOpening: boolean
  isReadingSources: boolean
  isReadingMore: boolean
  isReadingQuote: boolean
  isSubmitting: boolean
}

const NOT_BUSY = {
  isOpening: false,
  isReadingSources: false,
  isReadingMore: false,
  isReadingQuote: false,
  isSubmitting: false,
}
const NOTHING_READ = { sources: [], nextCursor: '', hasReadSources: false, isRequestMissing: false }

export const sourceOf = ({ sources }: Readonly<PurchaseState>, versionId: string): ProductionSource | undefined =>
  sources.find((one) => one.versionId === versionId)

export const packageOf = ({ quote, packageId }: Readonly<PurchaseState>): ProductionPackage | undefined =>
  quote?.packages.find(({ id }) => id === packageId)

export type PurchaseCore = ReturnType<typeof createPurchaseCore>

/** What all parts of the purchase page share, and the changes that several of them make. */
export function createPurchaseCore(captureVisit: () => () => boolean) {
  const state = shallowReactive<PurchaseState>({
    capability: UNAVAILABLE_PAYMENT_CAPABILITY,
    method: readPaymentMethod() ?? 'alipay',
    methods: paymentMethodOptionsFor(UNAVAILABLE_PAYMENT_CAPABILITY, true),
    ...NOTHING_READ,
    versionId: '',
    detail: null,
    quote: null,
    hasQuoteFailed: false,
    packageId: '',
    order: NO_ORDER,
    lookedUp: null,
    foundOrders: [],
    message: '',
    error: '',
    ...NOT_BUSY,
    isOpening: true,
  })
  let selection = 0

  /** Chooses another version, or none. What belongs to the one before goes with it. */
  function select(versionId: string, { keepsFound = false, keepsSubmission = false } = {}): void {
    selection += 1
    const { submission } = state.order
    Object.assign(state, {
      versionId,
      detail: null,
      quote: null,
      hasQuoteFailed: false,
      packageId: '',
      message: '',
      error: '',
      isReadingQuote: false,
      order: keepsSubmission ? { ...NO_ORDER, submission } : NO_ORDER,
    })
    if (!keepsFound) forgetFound()
  }

  function forgetFound(): void {
    state.lookedUp = null
    state.foundOrders = []
  }

  /** Nothing is shown any more but why. */
  function startOver(error = ''): void {
    select('')
    Object.assign(state, NOTHING_READ, { error })
  }

  return {
    state,
    select,
    forgetFound,
    startOver,
    /** Tells whether the same person is still on the same visit. */
    capture: captureVisit,
    /** The same, with the same version chosen. */
    captureSelection: () => whileSame(captureVisit(), () => selection),
    selected: (): StoryVersion => {
      const { versionId } = state
      return { versionId, storyId: sourceOf(state, versionId)?.storyId ?? '' }
    },
    buyerId: () => getConsumerLoginIdentity()?.userId ?? '',
    /** Where this buyer's wishes are written down. */
    keyOf(fundsScope: FundsScope | null | undefined): string | null {
      const buyerId = getConsumerLoginIdentity()?.userId
      return buyerId && fundsScope ? productionSubmissionKey(apiBaseUrl(), buyerId, fundsScope) : null
    },
    hold(change: Partial<HeldOrder>): void {
      state.order = { ...state.order, ...change }
    },
    forgetOrder: (): void => void (state.order = NO_ORDER),
    /** The story is filmed once. */
    standOnFilm({ orderId, label }: StoryFilm): void {
      Object.assign(state, { quote: null, packageId: '', hasQuoteFailed: false, error: '', foundOrders: [] })
      state.order = { ...NO_ORDER, id: orderId, isPending: true, isFilming: true }
      state.message = `这部故事的${label}，可以在订单中查看进度。`
    },
    /** A version that can't be filmed any more. */
    removeSource(versionId: string): void {
      state.sources = state.sources.filter((one) => one.versionId !== versionId)
    },
    async takeCapability(capability: PaymentProviderCapability): Promise<void> {
      const isCurrent = captureVisit()
      state.capability = capability
      const methods = await listPaymentMethods(capability, isWalletPaymentClient('production-service'))
      if (isCurrent()) state.methods = methods
    },
    stopWaiting: (): void => void Object.assign(state, NOT_BUSY),
    /** Somebody else is signed in now, or nobody. */
    forgetBuyer(): void {
      startOver()
      Object.assign(state, NOT_BUSY, {
        capability: UNAVAILABLE_PAYMENT_CAPABILITY,
        methods: paymentMethodOptionsFor(UNAVAILABLE_PAYMENT_CAPABILITY, true),
      })
    },
  }
}
