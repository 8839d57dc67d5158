import { computed, onScopeDispose, shallowRef, watch } from 'vue'
import { showScopedToast } from '@/components/toast/scoped-toast'
import { usePageVisit } from '@/features/account/page-visit'
import { captureSessionCurrency, readSessionOwner } from '@/features/account/session-currency'
import { requireConsumerSession } from '@/features/account/session-guard'
import { currentRouteForRedirect } from '@/lib/routes/login-redirect'
import { whileSame } from '@/lib/while-same'
import { isAppVisible } from '@/platform/app-visibility'
import { showModal } from '@/platform/messages'
import { onHide, onShow, onUnload, topPage, usePage } from '@/platform/page-host'
import { patienceLeftMs } from '../../app-store/attempt-record'
import { purchaseApplePoints } from '../../app-store/buy-points'
import {
  AppleOfferChangedError,
  ApplePurchaseStoppedError,
  ApplePurchaseUnsettledError,
  AppleStoreError,
} from '../../app-store/purchase-errors'
import { settleAppleTransactions } from '../../app-store/settle-purchases'
import type { AppleSettlement } from '../../app-store/settlement-calls'
import { askAgain, type EndedPurchase } from '../../payments/ended-purchase'
import { paymentNews } from '../../payments/payment-wait'
import { createPollWindow } from '../../payments/poll-window'
import { openPointsOutcome } from '../points-pages'
import { findEndedPurchase } from './ended-purchase'
import { readOrRecoverNote } from './recover-note'
import { createStoreOffers } from './store-offers'

type Ending = AppleSettlement & { recovered?: boolean }

const ASK_BUY_ANEW = {
  title: '重新购买积分？',
  content: '此前的购买仍可能获得批准。若获批准，也会付款，积分同样到账。',
  confirmText: '重新购买',
  cancelText: '继续等待',
}
const NOTHING_OPEN = '没有待确认的购买，可以选购积分。'
const NOT_BOUGHT = '购买未完成，请稍后重试。'

/** What is told of a purchase that has brought no points. */
function describeEnd({ state, failureKind, recovered }: Ending): string {
  if (state === 'failed') return failureKind === 'failed' ? NOT_BOUGHT : ''
  return recovered ? '此前的购买已退款或需要核验，请查看积分明细。' : '这笔交易已退款或需要核验，请查看积分明细。'
}

function describeFailure(error: unknown): string {
  if (error instanceof ApplePurchaseStoppedError && error.kind !== 'failed') return ''
  return error instanceof AppleStoreError ? error.message : NOT_BOUGHT
}

/** Somebody buys points in the phone's own store, and hears what became of it, also of what they bought before. */
export function useStorePurchase() {
  const page = usePage()
  const { continuationId = '' } = page.options
  const isAllowed = shallowRef(false)
  const offers = createStoreOffers((page.options.retryOrderId ?? '').trim())
  const { state, selected } = offers
  const isBuying = shallowRef(false)
  /** The buyer has asked how things stand. */
  const isChecking = shallowRef(false)
  const lastPurchase = shallowRef<EndedPurchase | null>(null)
  const polls = createPollWindow(async () => {
    await check()
    return state.attempt !== null
  })
  let isShown = false
  /** Bought on this page: its end leads to the order. */
  let ownAttemptId: string | undefined
  let untold = ''
  let checking: Promise<ApplePurchaseUnsettledError | null> | undefined

  const capture = () => whileSame(captureSessionCurrency(), () => state.catalog)

  function tell(text: string): void {
    if (isShown) showScopedToast(text, () => isShown)
    else untold = text
  }

  async function load(): Promise<void> {
    checking = undefined
    await offers.load()
    follow()
  }

  /** Looks at once, and then for a minute if something is still open. */
  function follow(): void {
    offers.readAttempt()
    void check()
    if (state.attempt && isShown) polls.start()
  }

  async function check(): Promise<ApplePurchaseUnsettledError | null> {
    const own = (checking ??= settle())
    const finding = await own
    if (checking === own) checking = undefined
    return finding
  }

  /** Gives what was found out about a purchase that stays open. */
  async function settle(): Promise<ApplePurchaseUnsettledError | null> {
    const { catalog, attempt, status, isUnread } = state
    if (!isShown || !catalog || status !== 'ready' || isBuying.value) return null
    const isCurrent = capture()
    try {
      const settled = await settleAppleTransactions(catalog, attempt ? 'attempt' : 'all')
      if (!isCurrent()) return null
      offers.readAttempt()
      const last = settled.at(-1)
      if (await showLast()) return null
      if (last) tell(describeEnd(last))
      else if (attempt && !state.attempt) tell(NOT_BOUGHT)
      else if (isUnread && isChecking.value) tell(NOTHING_OPEN)
      return null
    } catch (error) {
      if (!isCurrent()) return null
      offers.readAttemptInDoubt()
      return error instanceof ApplePurchaseUnsettledError ? error : new ApplePurchaseUnsettledError('query')
    }
  }

  /**
   * Leads to the order of what was bought here, and tells of an earlier one. False when there is nothing to read. Fails while the
   * server can't say. `isAsked`: for a press that would buy.
   */
  async function showLast(isAsked = false): Promise<boolean> {
    const isCurrent = capture()
    const [attemptId, , orderId] = (await readOrRecoverNote(isCurrent)) ?? []
    if (!isCurrent() || !isShown) return true
    const isOwn = orderId && attemptId === ownAttemptId
    if (isOwn && (await openPointsOutcome({ orderId, continuationId })).ok) return true
    const ended = await findEndedPurchase(isCurrent)
    if (!isCurrent()) return true
    if (ended) lastPurchase.value = isAsked ? askAgain(ended) : ended
    return ended !== null
  }

  async function buy(): Promise<void> {
    const { catalog } = state
    const chosen = selected.value
    if (!catalog || !chosen || !isShown || isBuying.value) return
    const isCurrent = capture()
    const isActive = (): boolean => isShown && isCurrent()
    isBuying.value = true
    lastPurchase.value = null
    try {
      if (!(await offers.canBuyAgain()) || (await showLast(true))) return
      const ending = await purchaseApplePoints({ catalog, chosen, isActive })
      if (!isCurrent()) return
      if (!ending.recovered) ownAttemptId = ending.attemptId
      offers.readAttempt()
      if (!(await showLast(ending.recovered))) tell(describeEnd(ending))
    } catch (error) {
      if (isCurrent()) await showFailure(error)
    } finally {
      isBuying.value = false
    }
  }

  async function showFailure(error: unknown): Promise<void> {
    if (error instanceof ApplePurchaseUnsettledError) {
      ownAttemptId = error.attempt?.id
      offers.readAttemptInDoubt()
      if (isShown) polls.start()
      return
    }
    if (error instanceof AppleOfferChangedError) {
      await offers.load()
      // What is offered now has to be looked at first.
      offers.select('')
      if (state.status === 'failed') return
    }
    tell(describeFailure(error))
  }

  async function checkNow(): Promise<ApplePurchaseUnsettledError | null> {
    isChecking.value = true
    polls.start()
    const finding = await check()
    isChecking.value = false
    return finding
  }

  async function answerBuyer(): Promise<void> {
    const finding = await checkNow()
    if (finding && isShown) tell(finding.message)
  }

  /** Only what store and server have just called unpaid is given up. It may still be approved, so its buyer is asked first. */
  async function buyAnew(): Promise<void> {
    const isCurrent = capture()
    const finding = await checkNow()
    if (!finding || !isCurrent() || !isShown) return
    if (finding.kind !== 'pending') return tell(finding.message)
    const answer = await showModal(ASK_BUY_ANEW)
    if (answer !== 'confirmed' || !isCurrent() || !state.canBuyAnew) return
    offers.giveUpAttempt()
    await buy()
  }

  watch(
    () => state.attempt?.id,
    (_id, _before, onCleanup) => {
      const leftMs = state.attempt ? patienceLeftMs(state.attempt) : Infinity
      if (leftMs === Infinity) return
      const timer = setTimeout(offers.readAttempt, leftMs)
      onCleanup(() => clearTimeout(timer))
    },
  )

  /** Somebody else is signed in now, or nobody. */
  usePageVisit(() => {
    polls.stop()
    offers.forget()
    ownAttemptId = undefined
    untold = ''
    lastPurchase.value = null
    isAllowed.value = readSessionOwner() !== ''
    if (isAllowed.value) void load()
  })
  function show(): void {
    const isFirst = !isAllowed.value
    isShown = true
    isAllowed.value = requireConsumerSession(currentRouteForRedirect(page))
    if (!isAllowed.value) return
    tell(untold)
    untold = ''
    if (isFirst) void load()
    // The store covers the app while it asks: what is bought there isn't an earlier purchase.
    else if (!isBuying.value) follow()
  }
  function leave(): void {
    isShown = false
    polls.stop()
  }
  // Its buyer may have looked back into the app before they paid.
  onScopeDispose(paymentNews.add(() => void (isShown && isAllowed.value && !isBuying.value && follow())))
  onShow(show)
  onHide(leave)
  onUnload(leave)
  // This part is loaded late, when the page may have been shown already.
  if (topPage() === page && isAppVisible()) show()

  const isLocked = computed(() => state.status !== 'ready' || isBuying.value || state.attempt !== null)
  return {
    isAllowed,
    offers: state,
    selected,
    isBuying,
    isChecking,
    lastPurchase,
    isLocked,
    /** The one next step of the page. */
    submit(): void {
      if (state.status === 'failed' || state.retry?.isUnread) void load()
      else if (state.attempt || state.isUnread) void answerBuyer()
      else void buy()
    },
    buyAnew: (): void => void (isChecking.value || isBuying.value || buyAnew()),
    select: (id: string): void => void (isLocked.value || offers.select(id)),
  }
}
