import { computed, shallowReactive, shallowRef } from 'vue'
import { usePageVisit } from '@/features/account/page-visit'
import { captureSessionCurrency, readSessionOwner } from '@/features/account/session-currency'
import { requireConsumerSession } from '@/features/account/session-guard'
import { currentRouteForRedirect } from '@/lib/routes/login-redirect'
import { showToast } from '@/platform/messages'
import { onHide, onShow, onUnload, usePage } from '@/platform/page-host'
import { askAgain, type EndedPurchase } from '../../payments/ended-purchase'
import type { WalletProvider } from '../../payments/payment-capability'
import { notifyPointsArrived } from '../../points-arrived'
import { openPointsOutcome } from '../points-pages'
import { findEndedPurchase } from './ended-purchase'
import { orderAndPay, UNCHECKED, type PurchaseEnd } from './order-and-pay'
import { routeOf } from './payment-means'
import { createPointOffers } from './point-offers'
import { compareOffer, isSameOffer } from './retry-order'

export interface PaymentState {
  error: string
  isPaying: boolean
  /** An order may have been made: the same wish has to go on. */
  isUnknown: boolean
  /** Its own page has to tell how this order goes on. */
  watchedId: string
  /** The buyer is asked by which wallet. */
  isConfirming: boolean
  /** What became of an earlier purchase, told beside the offer. */
  lastPurchase: EndedPurchase | null
}
const NEW: PaymentState = {
  error: '',
  isPaying: false,
  isUnknown: false,
  watchedId: '',
  isConfirming: false,
  lastPurchase: null,
}

/** Somebody chooses points, and pays for them in a wallet. */
export function usePointsPurchase() {
  const page = usePage()
  const { continuationId = '' } = page.options
  const retryOrderId = (page.options.retryOrderId ?? '').trim()
  const isAllowed = shallowRef(false)
  const offers = createPointOffers(retryOrderId)
  const { canPay } = offers
  const payment = shallowReactive<PaymentState>({ ...NEW })
  let isShown = false
  let watchNotice = ''
  /** A repeated order has its package already, so that only the payment is left to confirm. */
  let confirmsSoon = retryOrderId !== ''

  async function load(): Promise<void> {
    Object.assign(payment, { ...NEW })
    void lookBack()
    await offers.load()
    confirmSoon()
  }

  /** Whoever wants to buy hears first what became of the last purchase. */
  async function lookBack(): Promise<void> {
    const isCurrent = captureSessionCurrency()
    // Whoever buys asks again.
    const ended = await findEndedPurchase(isCurrent).catch(() => null)
    if (ended && isCurrent() && !payment.isPaying) tellEnd(ended)
  }
  function tellEnd(ended: EndedPurchase): void {
    payment.lastPurchase = ended
    notifyPointsArrived()
  }

  /** Nobody chooses a wallet before the server has said what became of the last purchase. */
  async function askForWallet(): Promise<void> {
    const isCurrent = captureSessionCurrency()
    Object.assign(payment, { isPaying: true, error: '' })
    const ended = await findEndedPurchase(isCurrent).catch(() => undefined)
    if (!isCurrent()) return
    payment.isPaying = false
    if (ended) tellEnd(askAgain(ended))
    else if (ended === null) payment.isConfirming = isShown && offers.canChooseMethod.value
    else payment.error = UNCHECKED
  }

  function confirmSoon(): void {
    const { status, retry } = offers.state
    if (!confirmsSoon || !isShown || status !== 'ready' || retry?.isUnread) return
    confirmsSoon = false
    if (canPay.value) void askForWallet()
  }

  async function buy(isActive: () => boolean): Promise<PurchaseEnd> {
    const { isUnknown } = payment
    const change = await offers.findChange(isUnknown)
    if (!isActive()) return { kind: 'left' }
    if (change !== null) return { kind: isUnknown ? 'unknown' : 'refused', message: change }
    const { means, method, retry } = offers.state
    const pack = offers.selected.value
    const route = means && routeOf(means, method).route
    const fundsScope = means?.capability.fundsScope
    if (!pack || !route || route === 'blocked' || !fundsScope) return { kind: 'refused', message: UNCHECKED }
    const order = retry?.order
    const failed = order ? { order, isSameOffer: isSameOffer(order, pack, method) } : undefined
    return orderAndPay({ pack, route, fundsScope, failed, isActive })
  }

  async function pay(): Promise<void> {
    if (payment.isPaying || !canPay.value) return
    const isCurrent = captureSessionCurrency()
    Object.assign(payment, { isPaying: true, isConfirming: false, error: '', lastPurchase: null })
    const kind = payment.isUnknown ? 'unknown' : 'refused'
    const end = await buy(() => isShown && isCurrent()).catch(() => ({ kind, message: UNCHECKED }) as const)
    if (!isCurrent()) return
    payment.isPaying = false
    await apply(end)
  }

  async function apply(end: PurchaseEnd): Promise<void> {
    if (end.kind === 'left') return
    if (end.kind === 'ended') return tellEnd(askAgain(end.ended))
    payment.isUnknown = end.kind === 'unknown'
    if (end.kind === 'watch') {
      payment.watchedId = end.orderId
      watchNotice = end.message ?? ''
      return watch()
    }
    if (end.kind === 'offer-changed') {
      await offers.load()
      // What is offered now has to be looked at first.
      offers.select('')
    }
    payment.error = end.message
  }

  /** Opens the order, or waits until its buyer is back from the wallet. */
  async function watch(): Promise<void> {
    const { watchedId: orderId } = payment
    if (!orderId || !isShown) return
    const { ok } = await openPointsOutcome({ orderId, continuationId })
    if (ok && watchNotice) showToast({ text: watchNotice })
  }

  /** Somebody else is signed in now, or nobody. */
  usePageVisit(() => {
    Object.assign(payment, { ...NEW })
    offers.forget()
    isAllowed.value = readSessionOwner() !== ''
    if (isAllowed.value) void load()
  })
  onShow(() => {
    const isFirst = !isAllowed.value
    isShown = true
    isAllowed.value = requireConsumerSession(currentRouteForRedirect(page))
    if (isAllowed.value && isFirst) void load()
    else if (payment.watchedId) void watch()
    else {
      void lookBack()
      void offers.findWallets()
      confirmSoon()
    }
  })
  function leave(): void {
    isShown = false
    payment.isConfirming = false
  }
  onHide(leave)
  onUnload(leave)

  const isLocked = computed(
    () => offers.state.status === 'loading' || payment.isPaying || payment.isUnknown || payment.watchedId !== '',
  )

  return {
    isAllowed,
    offers: offers.state,
    selected: offers.selected,
    payment,
    canPay,
    isLocked,
    pay,
    /** What differs from the order that is bought again. */
    changeNotice: computed(() => {
      const order = offers.state.retry?.order
      const pack = offers.selected.value
      return order && pack && !isSameOffer(order, pack, offers.state.method) ? compareOffer(order, pack) : ''
    }),
    /** The one next step of the page. */
    submit(): void {
      if (payment.watchedId) void watch()
      else if (offers.state.status === 'failed' || offers.state.retry?.isUnread) void load()
      else if (payment.isUnknown) void pay()
      else if (!payment.isPaying) void askForWallet()
    },
    closeConfirmation: (): void => void (payment.isConfirming = false),
    select(id: string): void {
      if (isLocked.value || id === offers.state.selectedId) return
      offers.select(id)
      payment.error = ''
    },
    selectMethod(method: WalletProvider): void {
      if (!isLocked.value) offers.selectMethod(method)
    },
  }
}
