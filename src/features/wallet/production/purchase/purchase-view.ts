import { isWalletPaymentClient } from '../../payments/wallet-hand-off'
import type { PaymentMethodOption } from '../../payments/payment-methods'
import { productionPaymentRoute } from '../production-checkout'
import { packageOf, type PurchaseState } from './purchase-core'

type State = Readonly<PurchaseState>

export const methodOf = ({ methods, method }: State): PaymentMethodOption | undefined =>
  methods.find(({ id }) => id === method)

const isReading = ({ isReadingSources, isReadingMore }: State): boolean => isReadingSources || isReadingMore

/** Nothing stands in the way of an order but, maybe, how it is paid. */
export function canSubmit(state: State): boolean {
  const { order, isOpening, isReadingQuote, isSubmitting } = state
  const isBusy = isReading(state) || isOpening || isReadingQuote || isSubmitting
  const isStopped = order.isUnresolved || order.isHalted || order.isPending
  return !isBusy && !isStopped && packageOf(state) !== undefined
}

/** Story, package and wallet stay as they are. */
export function isLocked(state: State): boolean {
  const { order, error, isSubmitting } = state
  if (isReading(state) || isSubmitting || order.isUnresolved) return true
  // Another story can be chosen beside one that is being filmed.
  return order.isPending ? !order.isFilming : order.id !== '' && error !== ''
}

/** What the screen is given. */
export function describePurchase(state: State) {
  const { order, capability, method, quote, sources, versionId, packageId } = state
  const pack = packageOf(state)
  const costs = pack !== undefined && pack.amountMinor > 0
  const { route, blockedMessage } = productionPaymentRoute(
    capability,
    isWalletPaymentClient('production-service'),
    method,
  )
  const loading = state.isOpening || state.isReadingQuote
  const wallet = methodOf(state)
  const isPayable = !costs || (wallet?.disabled !== true && route !== 'blocked')
  const whyUnpayable = costs ? (blockedMessage ?? wallet?.disabledReason) : undefined
  const isUnfunded = costs && capability.fundsScope === null
  return {
    sources,
    selectedVersionId: versionId,
    storyDetail: state.detail,
    quote,
    selectedId: packageId,
    loading,
    paymentMethods: state.methods,
    selectedPaymentMethod: method,
    message: state.message,
    orderId: order.id,
    pendingOrder: order.isPending,
    filming: order.isFilming,
    quoteExpired: order.isExpired,
    readOnlyOrders: state.foundOrders,
    showSourcePicker: state.isRequestMissing,
    hasMoreSources: state.nextCursor !== '',
    loadingMoreSources: state.isReadingMore,
    submitting: state.isSubmitting,
    selectionLocked: isLocked(state),
    canPay: isPayable && (state.isSubmitting ? !order.isHalted : canSubmit(state)),
    errorMessage: loading ? '' : state.error || whyUnpayable || '',
    paymentNote: capability.fundsScope === 'sandbox' ? '当前为沙箱测试，不会扣真实资金。' : '',
    canRetry:
      order.isUnresolved || state.hasQuoteFailed || isUnfunded || (!quote && state.error !== '' && order.id === ''),
  }
}
