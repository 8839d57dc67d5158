/*
 * Carries a purchase from the press of the button to the page that tells its outcome. Submitting
 * settles the payment route first, then makes an order unless one is held, then pays it; the wish
 * for the order is noted before the request, so that a lost answer can be looked up by its key.
 * The order and its stage live in the state shared with the purchase core, and the steps decide by
 * it. After a wait the steps ask isCurrent before they touch that state, because the page may have
 * moved on to something else meanwhile.
 */
import { apiBaseUrl } from '@/api/service-runtime'
import { getConsumerLoginIdentity } from '@/features/account/login-identity'
import { showModal } from '@/platform/messages'
import { openPage, redirectPage, usePage } from '@/platform/page-host'
import { createUuid } from '@/platform/random'
import type { CheckoutRoute } from '../../payments/order-checkout'
import { isOrderAccessLost, type OrderPayment } from '../../payments/order-payment'
import type { FundsScope } from '../../payments/payment-record'
import { readPaymentCapability } from '../../payments/payment-route'
import { isPaymentOpen } from '../../payments/payment-wait'
import { isWalletPaymentClient } from '../../payments/wallet-hand-off'
import { checkoutProductionOrder, productionPaymentRoute } from '../production-checkout'
import { cancelProductionOrder, createProductionOrder, type CreateProductionOrderResult } from '../production-orders'
import type { ProductionPackage, ProductionQuote } from '../production-quote'
import { productionSubmissionKey, type ProductionSubmission } from '../production-submissions'
import { findStoryProduction } from '../story-production'
import type { PurchaseCore } from './purchase-core'
import {
  hasEarlierOrder,
  packageOf,
  sourceOf,
  type HeldOrder,
  type PurchaseOf,
  type StoryVersion,
} from './purchase-record'
import { canSubmit, methodOf } from './purchase-view'
import { isQuotedAs, type QuoteReading } from './read-quote'
import type { OrderRecovery } from './recover-orders'

const UNKNOWN = '支付结果暂未确认，请查询订单状态。'
const UNPAYABLE = '当前暂时无法支付，请稍后再试。'

/**
 * What was on screen at the press. It is handed through the whole purchase, so that a quote read
 * in between can't change what is being bought.
 */
interface Offer {
  pack: ProductionPackage
  quote: ProductionQuote
  fundsScope: FundsScope | null
}

/**
 * Puts down what the buyer agreed to: package, token, revision and amount. The fresh key marks
 * this wish, and sending it again with the same key is what keeps a repeat from becoming a second
 * order.
 */
const describeWish = (
  buyer: Pick<ProductionSubmission, 'buyerId' | 'expectedFundsScope'>,
  { storyId, versionId }: StoryVersion,
  { pack, quote }: Offer,
): ProductionSubmission => ({
  ...buyer,
  storyId,
  sourceVersionId: versionId,
  packageId: pack.id,
  idempotencyKey: `production-app-${createUuid()}`,
  quoteToken: pack.quoteToken,
  pricingRevision: quote.pricingRevision,
  expectedAmountMinor: pack.amountMinor,
  requirements: { source: 'consumer_app' },
  deferPayment: true,
})

/** From the press of the button to the page that tells what became of the order. */
export function createOrdering(
  core: PurchaseCore,
  recovery: OrderRecovery,
  quotes: QuoteReading,
  isShown: () => boolean,
) {
  const state: PurchaseOf<'isSubmitting'> = core.state
  const page = usePage()

  /** Runs one purchase or cancellation. After an unforeseen failure the phone's note stays, and leads to the order later. */
  async function run(work: (isCurrent: () => boolean) => Promise<void>): Promise<void> {
    // Taken before the work starts, so it tells whether the page is still at the point where this
    // purchase began.
    const isCurrent = core.capture()
    state.isSubmitting = true
    try {
      await work(isCurrent)
    } catch {
      // With an order at hand money may have moved, so the text speaks of an unconfirmed result
      // and not of a failed one.
      if (isCurrent()) core.warn(state.order ? UNKNOWN : '暂时无法读取或保存原下单信息，请重试。')
    }
    // A run that is no longer current leaves the flag alone, as it may belong to a newer one by
    // now.
    if (isCurrent()) state.isSubmitting = false
  }

  async function buy(offer: Offer, isCurrent: () => boolean): Promise<void> {
    core.clearNotice()
    // A free order needs no wallet. For the others the route is found before the order is made, so
    // that a phone that can't pay leaves no unpaid order behind.
    const route = offer.pack.amountMinor === 0 ? 'none' : await chooseRoute(offer, isCurrent)
    if (!route || !isCurrent()) return
    // After a payment that was broken off the order is still held, and the next press pays that
    // one instead of making another.
    if (!state.order) await makeOrder(offer, isCurrent)
    const { order } = state
    // An order that is halted or paid isn't sent to the checkout again.
    if (order?.stage === 'made' && isCurrent()) await pay(order.id, offer, route, isCurrent)
  }

  /** Null when the order can't be paid now; the page then says why. */
  async function chooseRoute({ fundsScope }: Offer, isCurrent: () => boolean): Promise<CheckoutRoute | null> {
    // A failed reading becomes null and ends in the general message below.
    const capability = await readPaymentCapability('production-service').catch(() => null)
    if (!isCurrent()) return null
    // The quote was made for other funds, say real money while the service now runs in the
    // sandbox. The new capability is taken over first and then the quote is read anew. The press
    // ends here, so the buyer sees the new price before ordering.
    if (capability && capability.fundsScope !== fundsScope) {
      await core.takeCapability(capability)
      core.forgetOrder()
      await quotes.read()
      // If the reading came upon an earlier order, the page has that to tell and this notice would
      // hide it.
      if (isCurrent() && !hasEarlierOrder(state)) core.warn('支付环境已更新，请确认最新报价后再试。')
      return null
    }
    const isClient = isWalletPaymentClient('production-service')
    const way = capability && productionPaymentRoute(capability, isClient, state.method)
    if (way && way.route !== 'blocked') return way.route
    core.warn(way?.blockedMessage ?? UNPAYABLE)
    return null
  }

  /** When it makes none, the page says why, or shows an earlier one. */
  async function makeOrder(offer: Offer, isCurrent: () => boolean): Promise<void> {
    const source = sourceOf(state, state.versionId)
    const buyerId = getConsumerLoginIdentity()?.userId
    const { pack, quote, fundsScope } = offer
    if (!source || !buyerId || !fundsScope) {
      return core.warn('暂时无法确认下单账号或支付环境，请刷新后重试。', { canRetry: true })
    }
    const key = productionSubmissionKey(apiBaseUrl(), buyerId, fundsScope)
    // An order may have come of an earlier wish under this key. When one is recovered, nothing new
    // is made.
    if ((await recovery.recoverAt(key, source)) || !isCurrent()) return
    if (!(await isFree(source, isCurrent)) || !isCurrent()) return
    const isWanted = (one: ProductionSubmission): boolean => one.packageId === pack.id && isQuotedAs(one, quote)
    // An earlier wish is handed over for replacement just when it is for another package or quote.
    // One that still fits is kept along with its key, so that sending it again repeats the same
    // order.
    const earlier = state.wish?.entry
    const entry = recovery.noteWish(
      key,
      describeWish({ buyerId, expectedFundsScope: fundsScope }, source, offer),
      earlier && !isWanted(earlier) ? earlier : undefined,
    )
    // The wish that counts may be another than the one just described. Sending it would order
    // something that the buyer isn't looking at, so the quote is read again instead.
    if (!isWanted(entry)) return quotes.read()
    const made = await createProductionOrder(entry, isCurrent)
    if (!isCurrent()) return
    // Holding it as made is what lets buy go on to the payment.
    if (made.ok) core.hold({ id: made.orderId, stage: 'made', isExpired: false })
    else await explainRefusal(made, isCurrent)
  }

  /** The page may have been open for long, and the story ordered elsewhere. */
  async function isFree({ storyId, versionId }: StoryVersion, isCurrent: () => boolean): Promise<boolean> {
    const production = await findStoryProduction({ assetId: storyId, versionId })
    if (!isCurrent()) return false
    // The film takes the place of the offer, so the page can lead to it.
    if (production.state === 'blocked') core.holdFilm(production.film)
    if (production.state === 'error') core.warn('视频制作状态暂不可用，请重试。', { canRetry: true })
    if (production.state !== 'available') return false
    // Uncertain means that an order without a story may stand for this one. Only the buyer can
    // tell, so they are asked.
    if (!production.isUncertain) return true
    const answer = await showModal({
      title: '可能已有承制订单',
      content: '你有一笔承制订单未注明故事，可能就是这一部。仍要再下一单吗？',
      confirmText: '仍要下单',
      cancelText: '返回',
    })
    // Whatever isn't a clear yes counts as a no.
    return answer === 'confirmed'
  }

  async function explainRefusal(
    refusal: Extract<CreateProductionOrderResult, { ok: false }>,
    isCurrent: () => boolean,
  ): Promise<void> {
    const { kind, message } = refusal
    // The order may exist although its answer was lost. The wish has to stay here, since its key
    // is the means to find that order.
    if (kind === 'unknown') {
      // It is looked up on the way. If it isn't there, the same wish can be sent again.
      await quotes.read()
      if (isCurrent() && !state.notice) core.tell('尚未查到原单，可核对报价后重试。')
      return
    }
    // From here on the service has refused, so the wish stands for no order and mustn't be sent
    // again.
    recovery.forgetWish()
    if (kind === 'access-lost') return core.startOver(message)
    if (refusal.kind === 'pending-order') {
      // With an id the page can stand on the waiting order. Without one a fresh quote has to show
      // what is waiting.
      return refusal.orderId ? core.holdEarlier(refusal.orderId, message) : quotes.read()
    }
    if (kind === 'price-changed') {
      await quotes.read()
      if (isCurrent() && !state.notice) core.tell(message)
      return
    }
    // A version that can't be filmed any more leaves the list, or the buyer would run into the
    // same refusal again.
    if (kind === 'source-changed' && state.versionId !== null) core.removeVersion(state.versionId)
    core.warn(message)
  }

  async function pay(
    orderId: string,
    { pack, fundsScope }: Offer,
    route: CheckoutRoute,
    isCurrent: () => boolean,
  ): Promise<void> {
    // A free order moves no money, so no funds are expected for it.
    const expectedFundsScope = route === 'none' ? undefined : (fundsScope ?? undefined)
    const payment = await checkoutProductionOrder({
      orderId,
      route,
      expectedFundsScope,
      expectedAmountMinor: pack.amountMinor,
      // While the wallet is open this page is hidden, but the payment goes on. It ends when the
      // page is hidden for another reason or the purchase isn't current any more.
      isActive: () => isCurrent() && (isShown() || isPaymentOpen()),
      // Takes a result that comes after the answer below was given.
      ended: (late) => void tellEnd(orderId, late),
    })
    if (!isCurrent()) return
    if (payment.ok) {
      core.hold({ id: orderId, stage: 'paid', isExpired: false })
      return openOrder()
    }
    if (payment.kind === 'access-lost') return core.startOver(payment.message)
    const isExpired = payment.kind === 'quote-expired'
    // Both need a new decision by the buyer. The stage halted keeps a further press from paying at
    // terms that no longer hold, and an expired quote also opens the way to renewQuote.
    const isHalted = isExpired || payment.kind === 'price-changed'
    const isUnclear = payment.kind === 'unknown-outcome'
    // The checkout may name another order than the one it was given; that one is held then.
    core.hold({ id: payment.orderId ?? orderId, stage: isHalted ? 'halted' : 'made', isExpired, isUnclear })
    core.warn(payment.message)
  }

  /** The buyer has looked back into the app before they paid. What is bought here by now comes first: the note leads to the other. */
  async function tellEnd(orderId: string, payment: OrderPayment): Promise<void> {
    // A late result for an order that isn't held any more is dropped, and so is one that arrives
    // in the middle of another purchase.
    if (state.order?.id !== orderId || state.isSubmitting) return
    // No payment is no news by itself, but the order may have changed, so the page is brought up
    // to date.
    if (!payment.ok) return quotes.read({ isRefresh: true })
    core.hold({ id: orderId, stage: 'paid', isExpired: false })
    core.clearNotice()
    await openOrder()
  }

  /**
   * Its own page tells how it stands, and forgets the wish once it has told an end. Nobody comes back from the receipt of a paid
   * order to where it was sold.
   */
  async function openOrder(): Promise<void> {
    const { order, wish } = state
    // A hidden page opens nothing. It keeps the order, so that a later press can still lead there.
    if (!order || !isShown()) return
    const { id } = order
    if (order.stage === 'paid') {
      const { ok } = await redirectPage(page, '/pages/me/pro-production-success', { orderId: id })
      // When the receipt doesn't open, the buyer at least reads that they have paid. The order
      // stays held as paid, and nothing else is sold.
      if (!ok && state.order === order) core.tell('承制订单已支付。')
      return
    }
    // An order from before has its detail page, one made here the page for its outcome.
    const { ok } = hasEarlierOrder(state)
      ? await openPage('/pages/me/production-order-detail', { id })
      : await openPage('/pages/me/pro-production-success', { orderId: id })
    // Both are compared by identity, because something else may have been taken up while the page
    // opened. Forgetting that would lose sight of a live order.
    if (ok && state.order === order && state.wish === wish) core.forgetOrder()
  }

  async function renew(order: HeldOrder, isCurrent: () => boolean): Promise<void> {
    const answer = await showModal({
      title: '取消承制订单',
      content: '取消当前订单后重新计算赞助抵扣和实付金额。',
      confirmText: '取消旧单',
      cancelText: '返回',
    })
    if (answer !== 'confirmed' || !isCurrent()) return
    try {
      const isCancelled = await cancelProductionOrder(order.id, 'expired_production_quote', isCurrent)
      if (!isCurrent()) return
      if (isCancelled) {
        // The wish goes with its order. Left behind, it would lead the next purchase back to the
        // cancelled one.
        recovery.forgetWish()
        core.forgetOrder()
        return await quotes.read()
      }
      // It isn't known to be cancelled, so the order stays and the offer to renew it is withdrawn
      // until the buyer has looked at it.
      core.hold({ ...order, isExpired: false })
      core.warn('旧订单状态待核对，请先查看订单。')
    } catch (error) {
      if (!isCurrent()) return
      if (isOrderAccessLost(error)) core.startOver('这笔承制订单已不可访问，请重试。')
      else core.warn('暂时无法取消这笔订单，请查看订单状态。')
    }
  }

  return {
    openOrder,
    async submit(): Promise<void> {
      const { quote, capability } = state
      const pack = packageOf(state)
      if (!quote || !pack || !canSubmit(state)) return
      const method = methodOf(state)
      // A wallet that can't be used matters just when there is something to pay. No other one is
      // chosen in silence; the buyer has to do that.
      if (pack.amountMinor > 0 && method?.disabled) {
        return core.warn(method.disabledReason ?? '当前支付方式不可用，请主动选择其他可用方式。')
      }
      // The funds of the quote come first, since its price was made for them.
      const fundsScope = quote.fundsScope ?? capability.fundsScope
      await run((isCurrent) => buy({ pack, quote, fundsScope }, isCurrent))
    },
    async renewQuote(): Promise<void> {
      const { order, isSubmitting, listing } = state
      // Renewing waits until no purchase runs and the list of stories is at rest, because it ends
      // in a new reading of the quote.
      if (order?.isExpired && !isSubmitting && listing === 'idle') {
        await run((isCurrent) => renew(order, isCurrent))
      }
    },
  }
}
