import { failureFacts, isOutcomeUnknown } from '@/api/api-client-error'
import { whileSame } from '@/lib/while-same'
import { fetchProductionQuote, type ProductionQuote } from '../production-quote'
import type { ProductionSubmission } from '../production-submissions'
import { findStoryProduction } from '../story-production'
import type { PurchaseCore, StoryVersion } from './purchase-core'
import type { OrderRecovery } from './recover-orders'

const CLOSED = '暂时无法访问这部故事的承制报价，请重试。'
const FORBIDDEN_CODES = ['source_version_forbidden', 'permission_denied', 'ownership_required', 'invalid_buyer']
const GONE_CODES = ['source_version_not_published', 'source_version_changed']
/** Friends' money is still being counted. */
const COUNTING_CODES = ['support_funds_unconfirmed', 'support_capture_time_pending']

/** Would the same wish be priced the same now? */
export const isQuotedAs = (entry: ProductionSubmission, quote: ProductionQuote): boolean =>
  entry.sourceVersionId === quote.sourceVersionId &&
  entry.pricingRevision === quote.pricingRevision &&
  quote.packages.some(
    ({ id, quoteToken, amountMinor }) =>
      id === entry.packageId && quoteToken === entry.quoteToken && amountMinor === entry.expectedAmountMinor,
  )

export type QuoteReading = ReturnType<typeof createQuoteReading>

/** What the chosen version costs now, once no earlier order stands in the way. */
export function createQuoteReading(core: PurchaseCore, recovery: OrderRecovery) {
  const { state } = core
  let newest = 0

  async function read({ isRefresh = false } = {}): Promise<void> {
    if (!state.versionId) return
    newest += 1
    const isCurrent = whileSame(core.captureSelection(), () => newest)
    const wanted = core.selected()
    state.isReadingQuote = !(isRefresh && (state.quote !== null || state.foundOrders.length > 0))
    if (state.isReadingQuote) Object.assign(state, { hasQuoteFailed: false, message: '', error: '' })
    try {
      await readPrices(wanted, isCurrent)
    } catch (error) {
      if (isCurrent()) await explain(error, wanted, isRefresh)
    }
    if (isCurrent()) state.isReadingQuote = false
  }

  async function readPrices(wanted: StoryVersion, isCurrent: () => boolean): Promise<void> {
    const key = core.keyOf(state.capability.fundsScope)
    if (key && (await recovery.recoverAt(key, wanted))) return
    if (!isCurrent()) return
    const asked = fetchProductionQuote(wanted.versionId)
    // Nobody waits for a price that isn't needed.
    asked.catch(() => undefined)
    const production = await findStoryProduction({ assetId: wanted.storyId, versionId: wanted.versionId })
    if (!isCurrent()) return
    if (production.state === 'blocked') return core.standOnFilm(production.film)
    const quote = await asked
    if (!isCurrent()) return
    if (production.state === 'error') throw new Error('production_orders_unreadable')
    const quoteKey = core.keyOf(quote.fundsScope)
    if (!key && !quoteKey && (await recovery.findAll(wanted))) return
    state.foundOrders = []
    if (quoteKey && quoteKey !== key && (await recovery.recoverAt(quoteKey, wanted))) return
    if (isCurrent()) show(quote)
  }

  function show(quote: ProductionQuote): void {
    Object.assign(state, { quote, hasQuoteFailed: false, message: '', error: '' })
    if (quote.pendingOrderId) {
      core.hold({ id: quote.pendingOrderId, isPending: true, isUnresolved: false })
      state.error = '这部故事已有待处理的承制订单，请继续处理原订单。'
      return
    }
    if (state.order.isPending) core.forgetOrder()
    const entry = state.order.submission?.entry
    if (entry && isQuotedAs(entry, quote)) state.packageId = entry.packageId
    else if (entry) state.message = '报价已更新，请核对后再下单。'
    const { packages } = quote
    if (!packages.some(({ id }) => id === state.packageId)) {
      state.packageId = (packages.find(({ recommended }) => recommended) ?? packages[0])?.id ?? ''
    }
    if (packages.length > 0) return
    state.message =
      quote.quantity === null ? '这个故事版本的预计制作量待估算，暂时无法购买。' : '暂时无法给这个故事报价。'
  }

  async function explain(error: unknown, wanted: StoryVersion, isRefresh: boolean): Promise<void> {
    const { status = 0, serverCode = '' } = failureFacts(error)
    if (status === 401 || status === 403 || FORBIDDEN_CODES.includes(serverCode)) return core.startOver(CLOSED)
    const isGone = status === 404 || GONE_CODES.includes(serverCode)
    // What was written down may be what can't be read.
    const isUnfunded = state.capability.fundsScope === null
    if (isUnfunded && (await recovery.findAll(wanted, isGone).catch(() => false))) return
    if (isGone) {
      core.removeSource(wanted.versionId)
      core.select('', { keepsSubmission: true })
      state.error = serverCode === 'source_version_changed' ? '故事版本已更新，请刷新后重新选择。' : CLOSED
      return
    }
    const isCounting = COUNTING_CODES.includes(serverCode)
    if (isRefresh && state.quote && isOutcomeUnknown(error) && !isCounting) return
    Object.assign(state, { quote: null, packageId: '', hasQuoteFailed: true })
    state.error = isCounting ? '正在核对亲友赞助的到账顺序，请稍后刷新。' : '承制报价暂时无法加载，请重试。'
  }

  return { read }
}
