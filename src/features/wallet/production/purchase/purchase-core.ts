import { shallowReactive } from 'vue'
import { whileSame } from '@/lib/while-same'
import { UNAVAILABLE_PAYMENT_CAPABILITY, type PaymentProviderCapability } from '../../payments/payment-capability'
import {
  chooseUsableMethod,
  listPaymentMethods,
  paymentMethodOptionsFor,
  readPaymentMethod,
} from '../../payments/payment-methods'
import { isWalletPaymentClient } from '../../payments/wallet-hand-off'
import type { ProductionQuote } from '../production-quote'
import type { StoryFilm } from '../story-production'
import { sourceOf, type HeldOrder, type PurchaseRecord, type StoryVersion } from './purchase-record'

const NOTHING_FOUND = { lookedUp: null, foundOrders: [] }
const NOTHING_CHOSEN = {
  versionId: null,
  detail: null,
  isReadingQuote: false,
  quote: null,
  packageId: null,
  wish: null,
  order: null,
  notice: null,
}
const NOTHING_READ = { sources: [], nextCursor: null, hasReadSources: false, isRequestMissing: false }
const NOT_BUSY = { listing: 'idle', isReadingQuote: false, isSubmitting: false } as const
const notPayable = () => ({
  capability: UNAVAILABLE_PAYMENT_CAPABILITY,
  methods: paymentMethodOptionsFor(UNAVAILABLE_PAYMENT_CAPABILITY, true),
})

export type PurchaseCore = ReturnType<typeof createPurchaseCore>

/** Creates the page's state, and makes all changes that more than one part needs. */
export function createPurchaseCore(captureVisit: () => () => boolean) {
  const state = shallowReactive<{ -readonly [Field in keyof PurchaseRecord]: PurchaseRecord[Field] }>({
    ...notPayable(),
    method: readPaymentMethod() ?? 'alipay',
    ...NOTHING_READ,
    ...NOTHING_CHOSEN,
    ...NOTHING_FOUND,
    ...NOT_BUSY,
  })
  let selection = 0

  /** Chooses another version, or none. What belongs to the one before goes with it. */
  function select(versionId: string | null, { keepsFound = false, keepsWish = false } = {}): void {
    selection += 1
    const { wish } = state
    Object.assign(state, NOTHING_CHOSEN)
    state.versionId = versionId
    if (keepsWish) state.wish = wish
    if (!keepsFound) Object.assign(state, NOTHING_FOUND)
  }

  /** Tells the buyer why they can't go on. */
  function warn(text: string, { canRetry = false } = {}): void {
    state.notice = { kind: canRetry ? 'failure' : 'problem', text }
  }

  /** Empties the page. */
  function clear(): void {
    select(null)
    Object.assign(state, NOTHING_READ)
  }

  return {
    state: state as PurchaseRecord,
    /** Tells whether the same person is still on the same visit. */
    capture: captureVisit,
    /** The same, with the same version chosen. */
    captureSelection: () => whileSame(captureVisit(), () => selection),

    select,
    selected(): StoryVersion | null {
      const { versionId } = state
      return versionId === null ? null : { versionId, storyId: sourceOf(state, versionId)?.storyId ?? '' }
    },
    showSources: (list: Pick<PurchaseRecord, 'sources' | 'nextCursor' | 'isRequestMissing'>): void =>
      void Object.assign(state, list, { hasReadSources: true }),
    /** This version can't be filmed any more. An earlier order for it may still be found. */
    removeVersion(versionId: string): void {
      state.sources = state.sources.filter((one) => one.versionId !== versionId)
      select(null, { keepsFound: true, keepsWish: true })
    },
    /** The requested story can't be bought: its author chooses among their others. */
    offerOthers(): void {
      select(null, { keepsFound: true })
      state.isRequestMissing = true
    },

    /** The chosen package stays, unless `packageId` names another one. */
    showQuote(quote: ProductionQuote, packageId = state.packageId): void {
      state.quote = quote
      state.packageId = packageId
      state.notice = null
    },
    /** `packageId` stays: the next quote may have that package, too. */
    dropQuote: (): void => void (state.quote = null),
    choosePackage(packageId: string): void {
      state.packageId = packageId
      state.notice = null
    },

    hold: (order: HeldOrder): void => void (state.order = order),
    /** An order that was placed earlier comes first. */
    holdEarlier(id: string, text: string): void {
      state.order = { id, stage: 'found', isExpired: state.order?.isExpired ?? false }
      warn(text)
    },
    /** A story is filmed once, so nothing is sold beside its film. */
    holdFilm({ orderId, label }: StoryFilm): void {
      Object.assign(state, NOTHING_FOUND)
      state.quote = null
      state.wish = null
      state.order = { id: orderId, stage: 'filming', isExpired: false }
      state.notice = { kind: 'note', text: `这部故事的${label}，可以在订单中查看进度。` }
    },
    forgetOrder(): void {
      state.order = null
      state.wish = null
    },

    tell: (text: string): void => void (state.notice = { kind: 'note', text }),
    warn,
    clearNotice: (): void => void (state.notice = null),

    async takeCapability(capability: PaymentProviderCapability): Promise<void> {
      const isCurrent = captureVisit()
      state.capability = capability
      const methods = await listPaymentMethods(capability, isWalletPaymentClient('production-service'))
      if (!isCurrent()) return
      state.methods = methods
      state.method = chooseUsableMethod(methods, state.method)
    },
    /** Empties the page, and tells the buyer why. */
    startOver(text: string): void {
      clear()
      warn(text)
    },
    stopWaiting: (): void => void Object.assign(state, NOT_BUSY),
    /** Somebody else is signed in now, or nobody. */
    forgetBuyer(): void {
      clear()
      Object.assign(state, NOT_BUSY, notPayable())
    },
  }
}
