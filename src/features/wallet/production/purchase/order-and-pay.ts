import { showModal } from '@/platform/messages'
import { openPage, redirectPage } from '@/platform/page-host'
import { createUuid } from '@/platform/random'
import type { CheckoutRoute } from '../../payments/order-checkout'
import { isOrderAccessLost } from '../../payments/order-payment'
import type { FundsScope } from '../../payments/payment-record'
import { readPaymentCapability } from '../../payments/payment-route'
import { isPaymentOpen } from '../../payments/payment-wait'
import { isWalletPaymentClient } from '../../payments/wallet-hand-off'
import { checkoutProductionOrder, productionPaymentRoute } from '../production-checkout'
import { cancelProductionOrder, createProductionOrder, type CreateProductionOrderResult } from '../production-orders'
import type { ProductionPackage, ProductionQuote } from '../production-quote'
import {
  removeProductionSubmission,
  saveProductionSubmission,
  type ProductionSubmission,
} from '../production-submissions'
import { findStoryProduction } from '../story-production'
import { packageOf, sourceOf, type PurchaseCore, type StoryVersion } from './purchase-core'
import { canSubmit, methodOf } from './purchase-view'
import { isQuotedAs, type QuoteReading } from './read-quote'
import type { OrderRecovery } from './recover-orders'

const UNKNOWN = '支付结果暂未确认，请查询订单状态。'
const UNPAYABLE = '当前暂时无法支付，请稍后再试。'

interface Offer {
  pack: ProductionPackage
  quote: ProductionQuote
  fundsScope: FundsScope | null
}

/** From the press of the button to the page that tells what became of the order. */
export function createOrdering(
  core: PurchaseCore,
  recovery: OrderRecovery,
  quotes: QuoteReading,
  isShown: () => boolean,
) {
  const { state } = core

  /** One at a time. An unforeseen failure leaves the notes of the order as they are. */
  async function run(work: (isCurrent: () => boolean) => Promise<void>): Promise<void> {
    const isCurrent = core.capture()
    state.isSubmitting = true
    try {
      await work(isCurrent)
    } catch {
      if (isCurrent()) state.error = state.order.id ? UNKNOWN : '暂时无法读取或保存原下单信息，请重试。'
    }
    if (isCurrent()) state.isSubmitting = false
  }

  async function buy(offer: Offer, isCurrent: () => boolean): Promise<void> {
    state.error = ''
    const route = offer.pack.amountMinor === 0 ? 'none' : await chooseRoute(offer, isCurrent)
    if (!route || !isCurrent()) return
    const orderId = state.order.id || (await order(offer, isCurrent))
    if (orderId && isCurrent()) await pay(orderId, offer, route, isCurrent)
  }

  /** Nothing when it can't be paid now, which is told. */
  async function chooseRoute({ fundsScope }: Offer, isCurrent: () => boolean): Promise<CheckoutRoute | null> {
    const capability = await readPaymentCapability('production-service').catch(() => null)
    if (!isCurrent()) return null
    if (capability && capability.fundsScope !== fundsScope) {
      await core.takeCapability(capability)
      core.forgetOrder()
      await quotes.read()
      if (isCurrent() && !state.order.isPending) state.error = '支付环境已更新，请确认最新报价后再试。'
      return null
    }
    const isClient = isWalletPaymentClient('production-service')
    const way = capability && productionPaymentRoute(capability, isClient, state.method)
    if (way && way.route !== 'blocked') return way.route
    state.error = way?.blockedMessage ?? UNPAYABLE
    return null
  }

  /** Gives its id, or '' when the page has to be looked at first. */
  async function order({ pack, quote, fundsScope }: Offer, isCurrent: () => boolean): Promise<string> {
    const source = sourceOf(state, state.versionId)
    const key = core.keyOf(fundsScope)
    if (!source || !key || !fundsScope) {
      Object.assign(state, { hasQuoteFailed: true, error: '暂时无法确认下单账号或支付环境，请刷新后重试。' })
      return ''
    }
    if ((await recovery.recoverAt(key, source)) || !isCurrent()) return ''
    if (!(await isFree(source, isCurrent)) || !isCurrent()) return ''
    const isWanted = (one: ProductionSubmission): boolean => one.packageId === pack.id && isQuotedAs(one, quote)
    const earlier = state.order.submission?.entry
    const wish: ProductionSubmission = {
      buyerId: core.buyerId(),
      storyId: source.storyId,
      sourceVersionId: source.versionId,
      packageId: pack.id,
      idempotencyKey: `production-app-${createUuid()}`,
      quoteToken: pack.quoteToken,
      pricingRevision: quote.pricingRevision,
      expectedAmountMinor: pack.amountMinor,
      expectedFundsScope: fundsScope,
      requirements: { source: 'consumer_app' },
      deferPayment: true,
    }
    const entry = saveProductionSubmission(
      key,
      wish,
      earlier && !isWanted(earlier) ? earlier.idempotencyKey : undefined,
    )
    core.hold({ submission: { key, entry } })
    if (!isWanted(entry)) {
      await quotes.read()
      return ''
    }
    const made = await createProductionOrder(entry, isCurrent)
    if (!isCurrent()) return ''
    if (!made.ok) {
      await explainRefusal(made, isCurrent)
      return ''
    }
    core.hold({ id: made.orderId, isUnresolved: false })
    return made.orderId
  }

  /** The page may have been open for long, and the story ordered elsewhere. */
  async function isFree({ storyId, versionId }: StoryVersion, isCurrent: () => boolean): Promise<boolean> {
    const production = await findStoryProduction({ assetId: storyId, versionId })
    if (!isCurrent()) return false
    if (production.state === 'blocked') core.standOnFilm(production.film)
    if (production.state === 'error')
      Object.assign(state, { hasQuoteFailed: true, error: '视频制作状态暂不可用，请重试。' })
    if (production.state !== 'available') return false
    if (!production.isUncertain) return true
    const answer = await showModal({
      title: '可能已有承制订单',
      content: '你有一笔承制订单未注明故事，可能就是这一部。仍要再下一单吗？',
      confirmText: '仍要下单',
      cancelText: '返回',
    })
    return answer === 'confirmed'
  }

  async function explainRefusal(
    refusal: Extract<CreateProductionOrderResult, { ok: false }>,
    isCurrent: () => boolean,
  ): Promise<void> {
    const { kind, message } = refusal
    if (kind === 'access-lost') return core.startOver(message)
    if (kind === 'unknown') {
      // It is looked up on the way. If it isn't there, the same wish can be sent again.
      await quotes.read()
      const isTold = state.order.isPending || state.error !== '' || state.message !== ''
      if (isCurrent() && !isTold) state.message = '尚未查到原单，可核对报价后重试。'
      return
    }
    forgetSubmission()
    if (kind === 'pending-order' && refusal.orderId) {
      core.hold({ id: refusal.orderId, isPending: true, isUnresolved: false })
      state.error = message
    } else if (kind === 'pending-order' || kind === 'price-changed') {
      await quotes.read()
      if (kind === 'price-changed' && isCurrent() && state.quote) state.message = message
    } else if (kind === 'source-changed') {
      core.removeSource(state.versionId)
      core.select('')
      state.error = message
    } else {
      state.error = message
    }
  }

  function forgetSubmission(): void {
    const { submission } = state.order
    if (!submission) return
    removeProductionSubmission(submission.key, submission.entry.idempotencyKey)
    core.hold({ submission: null })
  }

  async function pay(
    orderId: string,
    { pack, fundsScope }: Offer,
    route: CheckoutRoute,
    isCurrent: () => boolean,
  ): Promise<void> {
    const expectedFundsScope = route === 'none' ? undefined : (fundsScope ?? undefined)
    const payment = await checkoutProductionOrder({
      orderId,
      route,
      expectedFundsScope,
      expectedAmountMinor: pack.amountMinor,
      isActive: () => isCurrent() && (isShown() || isPaymentOpen()),
    })
    if (!isCurrent()) return
    if (payment.ok) {
      core.hold({ id: orderId, isPaid: true })
      return openOrder()
    }
    if (payment.kind === 'access-lost') return core.startOver(payment.message)
    const isExpired = payment.kind === 'quote-expired'
    core.hold({ id: payment.orderId ?? orderId, isExpired, isHalted: isExpired || payment.kind === 'price-changed' })
    state.error = payment.message
  }

  /**
   * Its own page tells how it stands, and forgets the wish once it has told an end. Nobody comes back from the receipt of a paid
   * order to where it was sold.
   */
  async function openOrder(): Promise<void> {
    const { order: held } = state
    if (!held.id || !isShown()) return
    if (held.isPaid) return void (await redirectPage('/pages/me/pro-production-success', { orderId: held.id }))
    const { ok } = held.isPending
      ? await openPage('/pages/me/production-order-detail', { id: held.id })
      : await openPage('/pages/me/pro-production-success', { orderId: held.id })
    const { id, submission } = state.order
    if (ok && id === held.id && submission === held.submission) core.forgetOrder()
  }

  async function renew(isCurrent: () => boolean): Promise<void> {
    const answer = await showModal({
      title: '取消承制订单',
      content: '取消当前订单后重新计算赞助抵扣和实付金额。',
      confirmText: '取消旧单',
      cancelText: '返回',
    })
    if (answer !== 'confirmed' || !isCurrent()) return
    try {
      const isCancelled = await cancelProductionOrder(state.order.id, 'expired_production_quote', isCurrent)
      if (!isCurrent()) return
      if (isCancelled) {
        forgetSubmission()
        core.forgetOrder()
        return await quotes.read()
      }
      core.hold({ isExpired: false })
      state.error = '旧订单状态待核对，请先查看订单。'
    } catch (error) {
      if (!isCurrent()) return
      if (isOrderAccessLost(error)) core.startOver('这笔承制订单已不可访问，请重试。')
      else state.error = '暂时无法取消这笔订单，请查看订单状态。'
    }
  }

  return {
    openOrder,
    async submit(): Promise<void> {
      const { quote, capability } = state
      const pack = packageOf(state)
      if (!quote || !pack || !canSubmit(state)) return
      const method = methodOf(state)
      if (pack.amountMinor > 0 && method?.disabled) {
        state.error = method.disabledReason ?? '当前支付方式不可用，请主动选择其他可用方式。'
        return
      }
      const fundsScope = quote.fundsScope ?? capability.fundsScope
      await run((isCurrent) => buy({ pack, quote, fundsScope }, isCurrent))
    },
    async renewQuote(): Promise<void> {
      const { order: held, isSubmitting, isReadingSources } = state
      if (held.isExpired && held.id && !isSubmitting && !isReadingSources) await run(renew)
    },
  }
}
