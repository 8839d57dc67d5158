/*
 * Finds out what the selected story version costs now and shows it, unless a finished film or an
 * earlier order has to be shown instead. A read first looks for an existing production, then lets
 * the recovery follow a stored wish to its order, and shows the quote last. A failure in any of
 * these steps ends in `explain`, which closes the page, removes the version, offers a retry or
 * leaves the shown quote alone. All of it works on the core's shared state, and a quote is shown
 * only while its read and the selection are still current.
 */
import { failureFacts, isWorthRetrying } from '@/api/api-client-error'
import { whileSame } from '@/lib/while-same'
import { fetchProductionQuote, type ProductionQuote } from '../production-quote'
import { ownSubmissionKey, type ProductionSubmission } from '../production-submissions'
import { findStoryProduction } from '../story-production'
import type { PurchaseCore } from './purchase-core'
import type { PurchaseOf, StoryVersion } from './purchase-record'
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

/** The wanted package, or else the one that is chosen for its buyer. */
function findPackageId({ packages }: ProductionQuote, wantedId: string | null): string | null {
  const pack = packages.find(({ id }) => id === wantedId) ?? packages.find(({ recommended }) => recommended)
  // With neither a match nor a recommended package the first one is taken. An empty list gives
  // null, which `show` meets when there is nothing to sell.
  return (pack ?? packages[0])?.id ?? null
}

export type QuoteReading = ReturnType<typeof createQuoteReading>

/** What the chosen version costs now, once no earlier order stands in the way. */
export function createQuoteReading(core: PurchaseCore, recovery: OrderRecovery) {
  const state: PurchaseOf<'isReadingQuote'> = core.state
  let newest = 0

  async function read({ isRefresh = false } = {}): Promise<void> {
    const wanted = core.selected()
    if (!wanted) return
    newest += 1
    // The counter is part of the check, so a second read of the same version makes the first one
    // stale, although the selection hasn't changed.
    const isCurrent = whileSame(core.captureSelection(), () => newest)
    // A refresh stays silent while a quote or found orders are on the page: the flag is false
    // then, and the notice isn't cleared either.
    state.isReadingQuote = !(isRefresh && (state.quote !== null || state.foundOrders.length > 0))
    if (state.isReadingQuote) core.clearNotice()
    try {
      await readPrices(wanted, isCurrent)
    } catch (error) {
      if (isCurrent()) await explain(error, wanted, isRefresh)
    }
    // An overtaken read leaves the flag alone, because it belongs to the newer read by now.
    if (isCurrent()) state.isReadingQuote = false
  }

  async function readPrices(wanted: StoryVersion, isCurrent: () => boolean): Promise<void> {
    const key = ownSubmissionKey(state.capability.fundsScope)
    const asked = fetchProductionQuote(wanted.versionId)
    // Nobody hears its failure when the story turns out to be filmed already.
    asked.catch(() => undefined)
    // The film comes before any note: older versions have sold a story twice.
    const production = await findStoryProduction({ assetId: wanted.storyId, versionId: wanted.versionId })
    if (!isCurrent()) return
    if (production.state === 'blocked') return core.holdFilm(production.film)
    if (key && (await recovery.recoverAt(key, wanted))) return
    if (!isCurrent()) return
    // The quote has been under way since before the production lookup. Waiting for it here lets an
    // earlier order be shown even when no price can be had.
    const quote = await asked
    if (!isCurrent()) return
    // An unreadable production doesn't keep an earlier order from being found above, but no price
    // may be shown without knowing about a film.
    if (production.state === 'error') throw new Error('production_orders_unreadable')
    const quoteKey = ownSubmissionKey(quote.fundsScope)
    if (!key && !quoteKey && (await recovery.findAll(wanted))) return
    recovery.forgetFound()
    // The quote can name funds that the capability didn't. If `key` is empty and the quote says
    // 'sandbox', the wishes under that key are searched before anything is offered. Equal keys
    // have been searched already.
    if (quoteKey && quoteKey !== key && (await recovery.recoverAt(quoteKey, wanted))) return
    if (isCurrent()) show(quote)
  }

  function show(quote: ProductionQuote): void {
    if (quote.pendingOrderId) {
      core.showQuote(quote)
      return core.holdEarlier(quote.pendingOrderId, '这部故事已有待处理的承制订单，请继续处理原订单。')
    }
    // The order that the page still holds is over: an open one would have been found above.
    if (state.order) core.forgetOrder()
    // Taking the text also empties it. An ended order is therefore mentioned once at most, and not
    // at all when one of the other messages below goes first.
    const lastEnd = recovery.takeLastEnd()
    const entry = state.wish?.entry
    const isSamePrice = entry !== undefined && isQuotedAs(entry, quote)
    core.showQuote(quote, findPackageId(quote, isSamePrice ? entry.packageId : state.packageId))
    if (quote.packages.length === 0) {
      core.tell(quote.quantity === null ? '这个故事版本的预计制作量待估算，暂时无法购买。' : '暂时无法给这个故事报价。')
    } else if (entry && !isSamePrice) core.tell('报价已更新，请核对后再下单。')
    else if (lastEnd) core.tell(lastEnd)
  }

  async function explain(error: unknown, wanted: StoryVersion, isRefresh: boolean): Promise<void> {
    const { status = 0, serverCode = '' } = failureFacts(error)
    // A refusal comes before the search for orders, so that nothing of the old page stays for
    // somebody who may not see it.
    if (status === 401 || status === 403 || FORBIDDEN_CODES.includes(serverCode)) return core.startOver(CLOSED)
    const isGone = status === 404 || GONE_CODES.includes(serverCode)
    // The phone's own notes may be what couldn't be read.
    const isUnfunded = state.capability.fundsScope === null
    if (isUnfunded && (await recovery.findAll(wanted, isGone).catch(() => false))) return
    if (isGone) {
      core.removeVersion(wanted.versionId)
      return core.warn(serverCode === 'source_version_changed' ? '故事版本已更新，请刷新后重新选择。' : CLOSED)
    }
    const isCounting = COUNTING_CODES.includes(serverCode)
    // A passing failure of a refresh leaves the shown quote as it is, without a word. While
    // friends' money is being counted the quote goes nevertheless.
    if (isRefresh && state.quote && isWorthRetrying(error) && !isCounting) return
    core.dropQuote()
    core.warn(isCounting ? '正在核对亲友赞助的到账顺序，请稍后刷新。' : '承制报价暂时无法加载，请重试。', {
      canRetry: true,
    })
  }

  return { read }
}
