/*
 * Sets up the purchase page: it reads the page's options, builds the core with the recovery,
 * quotes, sources and ordering on top of it, and returns a computed view and the ways to act on
 * it. All of them share the core's one state. Showing the page checks the session and then loads
 * the stories, or opens an order that is already paid. Ways that change the choice do nothing
 * while the page is hidden or locked.
 */
import { computed, shallowRef } from 'vue'
import { usePageVisit } from '@/features/account/page-visit'
import { readSessionOwner } from '@/features/account/session-currency'
import { requireConsumerSession } from '@/features/account/session-guard'
import { currentRouteForRedirect } from '@/lib/routes/login-redirect'
import { goUp, onHide, onShow, onUnload, openPage, usePage } from '@/platform/page-host'
import type { WalletProvider } from '../../payments/payment-capability'
import { savePaymentMethod } from '../../payments/payment-methods'
import { createOrdering } from './order-and-pay'
import { createPurchaseCore } from './purchase-core'
import { sourceOf, type PurchaseOf } from './purchase-record'
import { describePurchase, isLocked } from './purchase-view'
import { createQuoteReading } from './read-quote'
import { createSourceReading } from './read-sources'
import { createOrderRecovery } from './recover-orders'

/** Somebody orders the filming of their story, and pays for it. */
export function useProductionPurchase() {
  const page = usePage()
  // A missing option and one of mere blanks both become '', so that `||` below can go on to the
  // next name.
  const read = (name: string): string => (page.options[name] ?? '').trim()
  const requested = { storyId: read('storyAssetId'), versionId: read('sourceVersionId') || read('versionId') }
  const isAllowed = shallowRef(false)
  let isShown = false

  // What was ordered goes on while a wallet covers the page, or its buyer looks elsewhere.
  const visit = usePageVisit(startAnew, () => core.state.isSubmitting)
  // The callbacks given to `usePageVisit` above name `core` before it exists, so they may not run
  // until this line is done.
  const core = createPurchaseCore(visit.capture)
  const state: PurchaseOf<'method'> = core.state
  const recovery = createOrderRecovery(core, read('reorderFrom'))
  const quotes = createQuoteReading(core, recovery)
  const sources = createSourceReading(core, requested, recovery, quotes)
  const ordering = createOrdering(core, recovery, quotes, () => isShown)

  function startAnew(): void {
    core.forgetBuyer()
    isAllowed.value = readSessionOwner() !== ''
    // A hidden page only forgets the former buyer. Its stories are loaded when it is shown again.
    if (isAllowed.value && isShown) void sources.load()
  }

  onShow(() => {
    isShown = true
    isAllowed.value = requireConsumerSession(currentRouteForRedirect(page))
    // Coming back from a wallet during a submission starts no other read, which could change the
    // order under it.
    if (!isAllowed.value || state.isSubmitting) return
    if (state.order?.stage === 'paid') void ordering.openOrder()
    else void sources.load()
  })
  onHide(() => {
    isShown = false
    // A running submission keeps waiting while the page is covered, since a wallet hides the page
    // too.
    if (!state.isSubmitting) core.stopWaiting()
  })
  onUnload(() => (isShown = false))

  const canChoose = (): boolean => isShown && !isLocked(state)

  return {
    isAllowed,
    view: computed(() => describePurchase(state)),
    ways: {
      back: () => goUp('/pages/create/work-progress'),
      openWorks: () => openPage('/pages/me/my-novels'),
      submit: ordering.submit,
      renewQuote: ordering.renewQuote,
      inspectOrder: ordering.openOrder,
      async inspectReadOnlyOrder(id: string): Promise<void> {
        // Only an id among the found orders is opened; any other is ignored.
        const isFound = state.foundOrders.some(({ orderId }) => orderId === id)
        if (isFound) await openPage('/pages/me/production-order-detail', { id, viewOnly: '1' })
      },
      select(packageId: string): void {
        if (canChoose() && packageId !== state.packageId) core.choosePackage(packageId)
      },
      async selectSource(versionId: string): Promise<void> {
        if (!canChoose() || versionId === state.versionId || !sourceOf(state, versionId)) return
        core.select(versionId)
        await sources.readSelected()
      },
      updatePaymentMethod(method: WalletProvider): void {
        // An unknown or disabled method is neither taken nor saved for later.
        if (!canChoose() || !state.methods.some(({ id, disabled }) => id === method && !disabled)) return
        state.method = method
        savePaymentMethod(method)
      },
      async loadMoreSources(): Promise<void> {
        if (state.nextCursor !== null && canChoose()) await sources.loadMore()
      },
      async retry(): Promise<void> {
        // Without a selected version or known funds a quote alone isn't enough, so the capability
        // and the list are read again.
        if (state.versionId !== null && state.capability.fundsScope) await quotes.read()
        else await sources.load()
      },
    },
  }
}
