/*
 * Follows one points order while its page is shown and turns what is known of it into a view.
 * Showing the page, a change of account and a question from the buyer all lead to follow, which
 * reads once and then polls while the order is worth another look. read puts the answers into
 * shared refs, from which status and view are computed, and show passes the order on to the wallet
 * actions. read checks after its awaits that the visit is still current, so a late answer changes
 * nothing.
 */
import { computed, shallowRef } from 'vue'
import { showScopedToast } from '@/components/toast/scoped-toast'
import { usePageVisit } from '@/features/account/page-visit'
import { readSessionOwner } from '@/features/account/session-currency'
import { requireConsumerSession } from '@/features/account/session-guard'
import { findPointsSuccessCheckout } from '@/features/promo/wizard/flow/checkout-registry'
import { currentRouteForRedirect } from '@/lib/routes/login-redirect'
import { goBack, onHide, onShow, onUnload, usePage } from '@/platform/page-host'
import { useReading } from '@/platform/reading'
import { mayBePaid } from '../../payments/order-checks'
import { UNAVAILABLE_PAYMENT_CAPABILITY } from '../../payments/payment-capability'
import { fetchPaymentCapability } from '../../payments/payment-route'
import type { PointOrder } from '../../payments/point-order'
import { fetchPointOrder } from '../../payments/point-order-checkout'
import { describePointOrder, isPointOrderOver } from '../../payments/point-order-status'
import { createPollWindow } from '../../payments/poll-window'
import { notifyPointsArrived } from '../../points-arrived'
import { clearOrderNote } from '../points-order-note'
import { findPlacedOrder, type PlacedOrder } from '../placed-orders'
import { repeatCancel } from './cancel-order'
import { describeOrderFacts, describePlacedOrder } from './order-facts'
import { describeOutcome, UNSETTLED } from './points-outcome-view'
import { createWalletActions } from './wallet-actions'

const RETURN_MS = 1200
const GONE = '这笔订单已不可访问。'
const UNREADABLE = '暂时无法刷新订单，可稍后在订单记录查看。'
const UNCHANGED = '订单状态暂无变化，请稍后再查询。'
const NO_ORDER = '缺少订单标识；没有可验证的服务端订单或积分账本记录，因此不会显示到账成功。'

/** One purchase of points, followed for a minute of each visit while it may still change by itself. */
export function usePointsOutcome() {
  const page = usePage()
  const { continuationId = '', from = '' } = page.options
  const orderId = (page.options.orderId ?? '').trim()
  const isOnlyLooking = ['points-records', 'checkout-observation'].includes(from)

  const isAllowed = shallowRef(false)
  // Without an order id there is nothing to wait for, so the page counts as loaded at once.
  const isLoaded = shallowRef(!orderId)
  const order = shallowRef<PointOrder | null>(null)
  /** What the phone knows of an order that can't be read. */
  const placed = shallowRef<PlacedOrder | null>(null)
  const capability = shallowRef(UNAVAILABLE_PAYMENT_CAPABILITY)
  const trouble = shallowRef('')
  const canRefresh = shallowRef(false)
  const isRefreshing = shallowRef(false)
  /** On the way back to the promo video that has waited for points. */
  const isReturning = shallowRef(false)

  const visit = usePageVisit(startAnew)
  const status = computed(() => describePointOrder(order.value ?? undefined))
  const polls = createPollWindow(() => read(true), giveUp)
  let isShown = false
  let isArrivalTold = false
  let returnTimer: ReturnType<typeof setTimeout> | undefined

  // Who has read the end here isn't told of it at the next purchase.
  useReading(() => (order.value && isPointOrderOver(order.value) ? orderId : ''), clearOrderNote)

  const actions = createWalletActions({
    order,
    capability,
    follow,
    // Handed over as a function because isShown is a plain variable; its value at this moment
    // would stay false.
    isShown: () => isShown,
    captureVisit: visit.capture,
  })

  /** True while the order is worth another look. A visit begins with what the server knows; `isAsking` has it find out more. */
  async function read(isAsking: boolean): Promise<boolean> {
    const isCurrent = visit.capture()
    const { wallet } = status.value
    // A cancel that got no answer.
    if (isAsking && wallet) await repeatCancel(wallet)
    if (!isCurrent()) return false
    // Whoever only looks has the provider asked when they would never learn the end.
    const isOwnToAsk = !isOnlyLooking || mayBePaid(orderId)
    // While a cancel or a payment is in doubt, the order is fetched without asking the provider.
    // status is read after the repeated cancel, so it reflects the order as it stands by then.
    const asksProvider = isAsking && isOwnToAsk && actions.doubt.value === null && status.value.polling
    // An enabled capability is kept between polls; a disabled one is fetched again each time, as
    // it is on the first read of a visit.
    const keepsCapability = isAsking && capability.value.paymentEnabled
    const [answer, known] = await Promise.all([
      fetchPointOrder(orderId, asksProvider),
      keepsCapability ? capability.value : fetchPaymentCapability(),
    ])
    if (!isCurrent()) return false
    isLoaded.value = true
    if (answer.ok) {
      capability.value = known
      show(answer.data)
    } else if (answer.unavailable) forget(GONE)
    else {
      placed.value = findPlacedOrder(orderId)
      // A failed look stays silent when an order is already on display, unless the buyer asked for
      // it or an action is in doubt. The next poll may still succeed.
      if (!order.value || isRefreshing.value || actions.doubt.value)
        offerRefresh(mayBePaid(orderId) ? UNSETTLED : UNREADABLE)
    }
    isRefreshing.value = false
    // Only an order that is gone ends the following outright. After any other failure the last
    // known status decides, so a lost connection alone doesn't stop it.
    return !(!answer.ok && answer.unavailable) && status.value.polling
  }

  function show(next: PointOrder): void {
    // Must come before status is read below, since the phase is computed from this ref.
    order.value = next
    trouble.value = ''
    canRefresh.value = false
    actions.settle(next)
    const { phase } = status.value
    if (phase !== 'succeeded') return
    // Later polls and visits may bring the same success again, so the news goes out once for this
    // page.
    if (!isArrivalTold) notifyPointsArrived()
    isArrivalTold = true
    planReturn()
  }

  function planReturn(): void {
    const found = findPointsSuccessCheckout(continuationId, orderId)
    if (!found || found.checkout.isReturning || isReturning.value) return
    isReturning.value = true
    returnTimer = setTimeout(async () => {
      // Looked up again because the checkout may have gone, or begun its return elsewhere, during
      // the 1200 ms.
      const now = findPointsSuccessCheckout(continuationId, orderId)
      if (now?.checkout.isReturning) return
      // Marked before going back, so that nobody else starts the same return meanwhile. If going
      // back fails, both flags are cleared and a later success can plan it again.
      if (now) now.checkout.isReturning = true
      if (now && (await goBack(now.delta)).ok) return
      if (now) now.checkout.isReturning = false
      isReturning.value = false
    }, RETURN_MS)
  }

  function offerRefresh(text: string): void {
    canRefresh.value = true
    trouble.value = text
  }
  function giveUp(): void {
    // An order that still has a wallet payment open gets no refresh offer here, unless its cancel
    // is under way.
    if (actions.doubt.value === 'cancelling' || !status.value.wallet) offerRefresh(UNSETTLED)
  }

  function forget(text = ''): void {
    order.value = null
    placed.value = null
    capability.value = UNAVAILABLE_PAYMENT_CAPABILITY
    actions.forget()
    canRefresh.value = false
    trouble.value = text
  }

  function stop(): void {
    polls.stop()
    // Without this, a buyer who left within the 1200 ms would still be taken back.
    clearTimeout(returnTimer)
    isReturning.value = false
    isRefreshing.value = false
  }

  /** Begins a new minute. */
  async function follow(isAsking = false): Promise<void> {
    // Comes before the guard, so a page that is hidden or not allowed doesn't go on polling.
    polls.stop()
    if (!isShown || !isAllowed.value || !orderId) return
    const isCurrent = visit.begin()
    const isOpen = await read(isAsking)
    // The visit may have ended during the read; polls started then would belong to nobody.
    if (isOpen && isCurrent()) polls.start()
  }

  /** Somebody else is signed in now, or nobody. */
  function startAnew(): void {
    stop()
    forget()
    isLoaded.value = !orderId
    isAllowed.value = readSessionOwner() !== ''
    void follow()
  }

  onShow(() => {
    isShown = true
    isAllowed.value = requireConsumerSession(currentRouteForRedirect(page))
    void follow()
  })
  function leave(): void {
    isShown = false
    actions.closeQuestion()
    stop()
  }
  onHide(leave)
  onUnload(leave)

  const view = computed(() => {
    const described = describeOutcome({
      order: order.value,
      capability: capability.value,
      doubt: actions.doubt.value,
      mayBePaid: mayBePaid(orderId),
      trouble: trouble.value,
      canRefresh: canRefresh.value,
    })
    return orderId ? described : { ...described, description: NO_ORDER }
  })

  /** Who asks is answered, also where nothing has changed. */
  async function answerBuyer(): Promise<void> {
    if (isRefreshing.value || actions.running.value) return
    // Set before the read, which then reports a failure even if an order is on display. It isn't
    // part of view, so it doesn't upset the comparison below.
    isRefreshing.value = true
    const before = JSON.stringify(view.value)
    const asked = follow(true)
    // follow has already run up to its first await and begun the new visit. A capture taken before
    // that call would belong to the visit it replaces.
    const isCurrent = visit.capture()
    await asked
    if (!isCurrent() || JSON.stringify(view.value) !== before) return
    showScopedToast(trouble.value || UNCHANGED, () => isShown)
  }

  return {
    orderId,
    continuationId,
    isAllowed,
    isLoaded,
    order,
    view,
    isReturning,
    isRefreshing,
    facts: computed(() => {
      if (order.value) return describeOrderFacts(order.value)
      return placed.value ? describePlacedOrder(placed.value) : []
    }),
    busyStep: computed(() => actions.running.value ?? (actions.doubt.value === 'cancelling' ? 'cancel' : null)),
    actions,
    refresh: () => void answerBuyer(),
  }
}
