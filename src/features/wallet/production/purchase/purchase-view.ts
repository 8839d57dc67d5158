/*
 * Turns the purchase record into the flat set of values that the screen shows, and changes nothing
 * in the record. `describePurchase` looks up the chosen package and payment method, works out the
 * payment route, and takes in `canSubmit` and `isLocked`. Those two aren't opposites: a "made"
 * order locks the choices but can still be submitted, while a "filming" one leaves them open and
 * can't be.
 */
import { isWalletPaymentClient } from '../../payments/wallet-hand-off'
import { findPaymentObstacle, type PaymentMethodOption } from '../../payments/payment-methods'
import { productionPaymentRoute } from '../production-checkout'
import { hasEarlierOrder, packageOf, type PurchaseRecord } from './purchase-record'

type State = Readonly<PurchaseRecord>

export const methodOf = ({ methods, method }: State): PaymentMethodOption | undefined =>
  methods.find(({ id }) => id === method)

const isUnresolved = ({ wish }: State): boolean => wish?.isUnresolved === true

/** Nothing stands in the way of an order but, maybe, how it is paid. */
export function canSubmit(state: State): boolean {
  const { order, listing, isReadingQuote, isSubmitting } = state
  // This is true during a submission as well, so `describePurchase` doesn't ask `canSubmit` then:
  // `canPay` stays on unless the order is "halted".
  const isBusy = listing !== 'idle' || isReadingQuote || isSubmitting
  const isPayable = order === null || order.stage === 'made'
  return !isBusy && !isUnresolved(state) && isPayable && packageOf(state) !== undefined
}

/** Story, package and wallet stay as they are. */
export function isLocked(state: State): boolean {
  const { order, listing, isSubmitting } = state
  // Another story can be chosen beside one that is being filmed.
  const isHeld = order !== null && order.stage !== 'filming'
  // `isReadingQuote` isn't tested here, so another choice can be made while a quote is being read;
  // only `canSubmit` waits for it.
  return isHeld || isUnresolved(state) || listing !== 'idle' || isSubmitting
}

/** What the screen is given. */
export function describePurchase(state: State) {
  const { capability, method, quote, order, notice, isSubmitting } = state
  const pack = packageOf(state)
  // False for a package that costs 0, which then needs no payment method, and also while no
  // package is chosen.
  const costs = pack !== undefined && pack.amountMinor > 0
  const { route, blockedMessage } = productionPaymentRoute(
    capability,
    isWalletPaymentClient('production-service'),
    method,
  )
  const loading = state.listing === 'opening' || state.isReadingQuote
  const wallet = methodOf(state)
  // A method that isn't in the list doesn't count as disabled; then the route alone decides.
  const isPayable = !costs || (wallet?.disabled !== true && route !== 'blocked')
  const obstacle = costs ? findPaymentObstacle(state.methods, method, blockedMessage) : ''
  const isUnfunded = costs && capability.fundsScope === null
  const problem = notice && notice.kind !== 'note' ? notice.text : ''
  // The receipt of a paid order replaces this page. It didn't open where the page is still here.
  const isPaid = order?.stage === 'paid' && !isSubmitting
  // With neither quote nor order to show, even a "problem" offers a retry, which otherwise takes a
  // "failure".
  const hasNothing = problem !== '' && !quote && !order
  return {
    sources: state.sources,
    selectedVersionId: state.versionId ?? '',
    storyDetail: state.detail,
    quote,
    selectedId: state.packageId ?? '',
    loading,
    paymentMethods: state.methods,
    selectedPaymentMethod: method,
    message: notice?.kind === 'note' ? notice.text : '',
    orderId: order?.id ?? '',
    pendingOrder: hasEarlierOrder(state) || isPaid,
    filming: order?.stage === 'filming' || isPaid,
    unclear: order?.stage === 'made' && order.isUnclear === true,
    quoteExpired: order?.isExpired === true,
    readOnlyOrders: state.foundOrders,
    showSourcePicker: state.isRequestMissing,
    hasMoreSources: state.nextCursor !== null,
    loadingMoreSources: state.listing === 'more',
    submitting: isSubmitting,
    selectionLocked: isLocked(state),
    canPay: isPayable && (isSubmitting ? order?.stage !== 'halted' : canSubmit(state)),
    errorMessage: loading ? '' : problem || obstacle,
    paymentNote: capability.fundsScope === 'sandbox' ? '当前为沙箱测试，不会扣真实资金。' : '',
    canRetry: notice?.kind === 'failure' || hasNothing || isUnfunded || isUnresolved(state),
  }
}
