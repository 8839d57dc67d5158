import { computed, shallowReactive, shallowRef } from 'vue'
import { usePageVisit } from '@/features/account/page-visit'
import { captureSessionCurrency, readSessionOwner } from '@/features/account/session-currency'
import { requireConsumerSession } from '@/features/account/session-guard'
import { withQuery } from '@/lib/query'
import { safeIdOrNull } from '@/lib/safe-id'
import { onHide, onShow, onUnload, openPage, redirectPage, usePage } from '@/platform/page-host'
import { askAgain, type EndedPurchase } from '../payments/ended-purchase'
import type { OrderPayment } from '../payments/order-payment'
import type { WalletProvider } from '../payments/payment-capability'
import { findPaymentObstacle } from '../payments/payment-methods'
import { findPaidPromotion, promoteWork, unclearEnd, type PromotionEnd } from './promote-work'
import { createPromotionOffers } from './promotion-offers'
import type { PromotionPackage } from './promotion-orders'

const UNPAYABLE = '当前暂时无法支付，请稍后再试。'
const newAttempt = () => ({
  error: '',
  isPaying: false,
  /** An order may have been made or paid: the same wish has to go on. */
  isUnknown: false,
  /** The order tells what became of it. */
  isUnclear: false,
  isPriceChanged: false,
  /** The order of the chosen work and package, once it is known. */
  orderId: '',
  /** It is paid, which its own page has still to tell. */
  isPaid: false,
  lastPurchase: null as EndedPurchase | null,
})

/** Somebody buys more viewers for one of their works. */
export function useHotPromo() {
  const page = usePage()
  const requestedId = safeIdOrNull(page.options.releaseId)
  const isAllowed = shallowRef(false)
  const offers = createPromotionOffers(requestedId)
  const { state, pack, work, option, route } = offers
  const attempt = shallowReactive(newAttempt())
  let isShown = false
  let isInUse = true

  const isLocked = computed(() => attempt.isPaying || attempt.isUnknown || attempt.isPriceChanged)

  function load(): void {
    if (attempt.isPaying) return
    Object.assign(attempt, newAttempt())
    void lookBack()
    void offers.load()
  }

  async function buy(chosen: PromotionPackage, isActive: () => boolean): Promise<PromotionEnd> {
    const refused = (message: string) => ({ kind: 'refused', orderId: attempt.orderId, message }) as const
    const { fundsScope } = state.capability
    const isSame = await offers.renewCapability(isActive).catch(() => null)
    if (isSame === null) return refused(UNPAYABLE)
    if (!isSame) return refused('支付环境已更新，请确认最新提示后再试。')
    const { route: way, blockedMessage } = route.value
    if (way === 'blocked') return refused(blockedMessage ?? '当前暂时无法支付。')
    return promoteWork({ releaseId: state.releaseId, pack: chosen, route: way, fundsScope, isActive, ended })
  }

  /** The buyer has looked back into the app before they paid. Whatever else they have chosen since comes first. */
  function ended(payment: OrderPayment): void {
    if (!isInUse || attempt.isPaying || !payment.orderId || payment.orderId !== attempt.orderId) return
    Object.assign(attempt, {
      isPaid: payment.ok,
      isUnknown: false,
      isUnclear: !payment.ok && payment.recoveryAction === 'check-order',
      error: payment.ok ? '' : payment.message,
    })
    void tellPaid()
  }

  /** Whoever wants to buy hears first that the last one was paid. */
  async function lookBack(): Promise<void> {
    const isSameBuyer = captureSessionCurrency()
    const ended = await findPaidPromotion()
    if (ended && isSameBuyer() && !attempt.isPaying && ended.orderId !== attempt.orderId) attempt.lastPurchase = ended
  }

  async function pay(): Promise<void> {
    if (attempt.isPaying || attempt.isPriceChanged || !state.isOpen || !pack.value || !work.value) return
    if (option.value?.disabled) {
      attempt.error = option.value.disabledReason ?? '当前支付方式不可用，请主动选择其他可用方式。'
      return
    }
    const isSameBuyer = captureSessionCurrency()
    const isActive = (): boolean => isInUse && isSameBuyer()
    Object.assign(attempt, { isPaying: true, error: '', lastPurchase: null })
    const { orderId } = attempt
    const end = await buy(pack.value, isActive).catch(() => unclearEnd(orderId))
    if (!isActive()) return
    if (end.kind === 'paid-earlier') {
      Object.assign(attempt, newAttempt(), { lastPurchase: askAgain(end.ended) })
      return
    }
    Object.assign(attempt, {
      isPaying: false,
      isPaid: end.kind === 'paid',
      orderId: end.orderId,
      error: end.kind === 'paid' ? '' : end.message,
      isUnknown: end.kind === 'unknown',
      isUnclear: end.kind === 'unknown' || end.kind === 'unclear',
      isPriceChanged: end.kind === 'price-changed',
    })
    await tellPaid()
  }

  const isIncomplete = (): boolean => state.status === 'failed' || state.worksError !== '' || state.isCapabilityLost

  /** Its own page tells how it stands. Nobody comes back from a paid order to where it was sold. */
  async function openOrder(): Promise<void> {
    const order = ['/pages/me/hot-promo-order-detail', { id: attempt.orderId }] as const
    const { ok } = await (attempt.isPaid ? redirectPage(page, ...order) : openPage(...order))
    Object.assign(attempt, ok ? newAttempt() : { isPaying: false })
  }
  /** A buyer who is still in the wallet sees the order when they are back. */
  async function tellPaid(): Promise<void> {
    if (!attempt.isPaid || !isShown) return
    // Nobody presses again while its page opens.
    attempt.isPaying = true
    await openOrder()
  }

  function choose(change: () => void): void {
    change()
    const { lastPurchase } = attempt
    Object.assign(attempt, newAttempt(), { lastPurchase })
  }

  /** Somebody else is signed in now, or nobody. */
  usePageVisit(() => {
    offers.forget()
    Object.assign(attempt, newAttempt())
    isAllowed.value = readSessionOwner() !== ''
    if (isAllowed.value) load()
  })
  onShow(() => {
    const isFirst = !isAllowed.value
    isShown = true
    isAllowed.value = requireConsumerSession(withQuery('/pages/biz/hot-promo', { releaseId: requestedId }))
    if (!isAllowed.value) return
    if (attempt.isPaid) void tellPaid()
    else if (isFirst || isIncomplete()) load()
    else {
      void lookBack()
      void offers.findWallets()
    }
  })
  onHide(() => void (isShown = false))
  onUnload(() => void (isInUse = false))

  return {
    isAllowed,
    offers: state,
    attempt: attempt as Readonly<typeof attempt>,
    isLocked,
    load,
    pay,
    canPay: computed(() => {
      const isReady = state.isOpen && !attempt.isPriceChanged && route.value.route !== 'blocked'
      return isReady && !option.value?.disabled && pack.value !== undefined && work.value !== undefined
    }),
    paymentNote: computed(() =>
      route.value.route === 'sandbox' || state.capability.fundsScope === 'sandbox'
        ? '当前为沙箱测试，不会扣真实资金。'
        : '',
    ),
    errorMessage: computed(() => {
      if (state.status === 'loading') return ''
      if (attempt.error) return attempt.error
      const { blockedMessage } = route.value
      // Where no promotion is sold, no app would help.
      const isSold = state.isOpen && state.capability.fundsScope !== 'real'
      if (!isSold) return blockedMessage ?? '上热门服务暂未开放，请稍后再试。'
      return findPaymentObstacle(state.methods, state.method, blockedMessage) || state.worksError
    }),
    /** Read again, the page may offer more, or the new price. */
    canRetry: computed(() => isIncomplete() || attempt.isPriceChanged),
    message: computed(() => {
      if (state.status === 'loading') return ''
      if (work.value) return ''
      return state.works.length > 0 ? '请选择一部已发布的视频。' : '请先发布一部视频，再为作品购买助推。'
    }),
    /** The loudest button leads to the order then. */
    isUnclear: computed(() => attempt.orderId !== '' && attempt.isUnclear),
    inspectOrder: (): void => void (attempt.orderId && !attempt.isPaying && openOrder()),
    select(packageId: string): void {
      if (!isLocked.value && packageId !== state.packageId) choose(() => offers.select(packageId))
    },
    selectRelease(releaseId: string): void {
      const isNew = releaseId !== state.releaseId && offers.hasWork(releaseId)
      if (!isLocked.value && isNew) choose(() => offers.selectRelease(releaseId))
    },
    selectMethod(method: WalletProvider): void {
      if (!isLocked.value) offers.selectMethod(method)
    },
  }
}
