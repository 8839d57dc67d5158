import { computed, shallowRef } from 'vue'
import { showScopedToast } from '@/components/toast/scoped-toast'
import { showModal } from '@/platform/messages'
import { onHide, openPage, redirectPage, usePage } from '@/platform/page-host'
import { mayBePaid } from '../../payments/order-checks'
import { orderIdFromQuery } from '../../payments/order-details'
import { isPaymentOpen } from '../../payments/payment-wait'
import { createWalletChoice } from '../../payments/wallet-choice'
import { cancelProductionOrder, PRODUCTION_SALE } from '../../production/production-orders'
import { isProductionBought } from '../../production/production-states'
import { noteProductionTold } from '../../production/production-told'
import { isProductionOrderCancelled } from '../../production/production-terms'
import { findStoryProduction } from '../../production/story-production'
import { loadOrderDetail } from '../order-detail'
import type { ProductionOrderDetail } from '../production-detail'
import { useOrderPage } from '../use-order-page'
import { payProduction, type ProductionPayment } from './pay-production'
import { hasOpenPayment, readProductionDetail } from './read-production'

/** "asking": its buyer is asked whether they mean to cancel it. */
export type ProductionStep = 'pay' | 'asking' | 'cancel'

/** What there is to say if the order still waits for its buyer. */
interface Outcome extends ProductionPayment {
  isCancelled?: boolean
}

const UNKNOWN = '暂时无法确认处理结果，请核对订单状态。'
const FILMED = '这部故事已有视频订单，无需再次付款，可以取消这笔订单。'
const UNREADABLE = '暂时无法读取这笔订单，请重试。'
const UNCHECKED = '支付结果暂未确认，请刷新订单状态。'
const UNREAD = '暂时无法核对处理结果，请刷新订单状态。'

/** One production as its buyer sees it. As long as it waits for them, they can pay for it or cancel it. */
export function useProductionOrder() {
  const record = usePage()
  const { options } = record
  const orderId = orderIdFromQuery(options.id)
  const isViewOnly = options.viewOnly === '1'
  /** What is being done. */
  const step = shallowRef<ProductionStep | null>(null)
  /** What was done may have changed the order, so it has to be read before anything else. */
  const mustRead = shallowRef(false)
  const actionMessage = shallowRef('')
  /** Nobody knows yet whether it is paid. */
  const isUnclear = shallowRef(false)
  /** Under another order. Older versions of the app have sold a story twice: this one can only be cancelled. */
  const isFilmed = shallowRef(false)
  const wallets = createWalletChoice()
  /** Asked for, and not known to have happened. It outlives a visit. */
  let cancelling: { isWaiting: boolean } | null = null

  const page = useOrderPage({
    // Who only looks asks no wallet.
    read: () => (isViewOnly ? loadOrderDetail('production', orderId) : readProductionDetail(orderId)),
    texts: { gone: '这笔订单已不可访问。', failed: UNREADABLE },
    changed,
    end: { isTold: ({ production }) => !production.canCancelPending, read: ({ id }) => void noteProductionTold(id) },
    sale: { route: PRODUCTION_SALE, isPaid: ({ production }) => isProductionBought(production.state) },
    isPaying: () => step.value === 'pay',
  })
  const { order } = page
  /** The last check of its payment has failed. An order that isn't checked here would never get out of that. */
  const isUnchecked = computed(
    () => !isViewOnly && order.value !== null && hasOpenPayment(order.value) && mayBePaid(orderId),
  )

  function changed(next: ProductionOrderDetail | null): void {
    if (!next) {
      cancelling = null
      step.value = null
      wallets.close()
    }
    if (!next || isUnclear.value || (mustRead.value && !cancelling?.isWaiting)) {
      mustRead.value = isUnclear.value = false
      actionMessage.value = ''
    }
    if (next && !step.value) void settleCancelling(next)
    if (next && next.production.pendingAmountMinor !== null && !isViewOnly) void findObstacle(next)
    else isFilmed.value = false
    if (!next || next.production.canCancelPending) return
    // What was said of its payment is over.
    actionMessage.value = ''
  }

  async function settleCancelling(read: ProductionOrderDetail): Promise<void> {
    if (!cancelling) return
    if (isProductionOrderCancelled(read.production)) await orderAnew(read)
    else if (!read.production.canCancelPending) cancelling = null
  }

  /** Leads from a cancelled order to the choice of another package. True once that page is open. */
  async function orderAnew({ production }: ProductionOrderDetail): Promise<boolean> {
    const { storyAssetId, sourceVersionId } = production
    if (!storyAssetId && !sourceVersionId) return false
    const query = { storyAssetId, sourceVersionId, reorderFrom: orderId }
    const { ok } = await redirectPage(record, '/pages/me/pro-production-purchase', query)
    if (!ok) return false
    cancelling = null
    showScopedToast('订单已取消')
    return true
  }

  async function cancel(isActive: () => boolean): Promise<Outcome | null> {
    const answer = await showModal({
      title: '取消承制订单',
      content: '取消后可重新选择承制套餐。',
      confirmText: '取消订单',
      cancelText: '返回',
    })
    if (answer !== 'confirmed' || !isActive()) return null
    // The page is shown anew to whoever has left the app meanwhile.
    step.value = 'cancel'
    const own = { isWaiting: true }
    cancelling = own
    mustRead.value = true
    try {
      const isCancelled = await cancelProductionOrder(orderId, 'buyer_cancelled', isActive)
      return { line: isCancelled ? '' : '取消结果未确认，请核对订单状态。', isCancelled }
    } catch {
      return { line: UNKNOWN }
    } finally {
      own.isWaiting = false
    }
  }

  /** Why nothing may be paid for the story; '' when nothing stands in the way. */
  async function findObstacle(shown: ProductionOrderDetail): Promise<string> {
    const { storyAssetId, sourceVersionId } = shown.production
    const found = await findStoryProduction({ assetId: storyAssetId ?? '', versionId: sourceVersionId ?? null })
    if (found.state === 'error') return '视频制作状态暂不可用，请重试。'
    const isOther = found.state === 'blocked' && found.film.orderId !== orderId
    if (order.value === shown) isFilmed.value = isOther
    return isOther ? FILMED : ''
  }

  /** The buyer has looked back into the app before they paid. */
  const ended = (): void => void page.load({ isForced: true })

  async function pay(shown: ProductionOrderDetail, isActive: () => boolean): Promise<Outcome> {
    const amountMinor = shown.production.pendingAmountMinor ?? 0
    cancelling = null
    try {
      const obstacle = await findObstacle(shown)
      if (obstacle) return { line: obstacle }
      return await payProduction({ orderId, amountMinor, isActive, ended, chooseMethod: wallets.ask })
    } catch {
      return { line: UNKNOWN, isUnclear: true }
    }
  }

  /** One at a time, and only on what was read since the last one. */
  async function act(next: 'pay' | 'cancel'): Promise<void> {
    const shown = order.value
    const isReady = shown && !isViewOnly && page.isShown() && !step.value && !page.isReading.value && !mustRead.value
    if (!isReady) return
    const { pendingAmountMinor, canCancelPending } = shown.production
    if (next === 'pay' ? pendingAmountMinor === null : !canCancelPending) return

    const isCurrent = page.captureVisit()
    const isActive = (): boolean => isCurrent() && page.isShown()
    step.value = next === 'cancel' ? 'asking' : next
    actionMessage.value = ''
    isUnclear.value = false
    const outcome = next === 'cancel' ? await cancel(isActive) : await pay(shown, isActive)
    if (outcome && isCurrent()) await tell(outcome, shown, isActive)
    // They have looked elsewhere meanwhile, and what they came back to may be older than the answer.
    else if (outcome) await page.load({ isForced: true })
    if (isCurrent()) step.value = null
  }

  /** Only the server says what has become of it. */
  async function tell(outcome: Outcome, before: ProductionOrderDetail, isActive: () => boolean): Promise<void> {
    const { line, isCancelled } = outcome
    if (isCancelled && isActive() && (await orderAnew(before))) return
    mustRead.value = true
    const isRead = await page.load({ isForced: true })
    if (!isActive()) return
    if (!isRead) return say(UNREAD)
    if (order.value && !isCancelled) await settleCancelling(order.value)
    if (isActive() && order.value?.production.canCancelPending) say(line, outcome.isUnclear)
  }

  /** While its payment can't be checked, this stands until the order is read again. */
  function say(line: string, isPaymentUnclear = false): void {
    actionMessage.value = line
    isUnclear.value = isPaymentUnclear || (line !== '' && isUnchecked.value)
  }

  /** Who asks is answered, also where nothing has changed. */
  async function refresh(): Promise<void> {
    const hasAsked = mustRead.value || isUnclear.value || isUnchecked.value
    const isCurrent = page.captureVisit()
    const isRead = await page.load()
    if (!hasAsked || !isCurrent()) return
    if (!isRead) showScopedToast(UNREADABLE, page.isShown)
    else if (order.value?.production.canCancelPending) showScopedToast('订单状态暂无变化。', page.isShown)
  }

  onHide(() => {
    wallets.close()
    if (!isPaymentOpen()) step.value = null
  })

  return {
    isAllowed: page.isAllowed,
    wallets,
    view: computed(() => ({
      item: order.value,
      message: page.message.value,
      loading: page.isReading.value,
      step: step.value,
      actionNeedsRead: mustRead.value,
      // What came of a press is told before what is known of the payment anyway.
      actionMessage:
        isUnchecked.value && !isUnclear.value ? UNCHECKED : actionMessage.value || (isFilmed.value ? FILMED : ''),
      unclear: isUnclear.value || isUnchecked.value,
      filmed: isFilmed.value,
      viewOnly: isViewOnly,
    })),
    ways: {
      refresh,
      pay: () => act('pay'),
      cancel: () => act('cancel'),
      async openStory(): Promise<void> {
        const url = order.value?.production.story?.url
        if (url) await openPage(url)
      },
    },
  }
}
