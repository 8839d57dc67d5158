import { computed, shallowRef } from 'vue'
import { onHide, usePage } from '@/platform/page-host'
import { mayBePaid, noteCheck } from '../../payments/order-checks'
import { isOrderAccessLost } from '../../payments/order-payment'
import { listPaymentMethods } from '../../payments/payment-methods'
import { fetchPaymentCapability } from '../../payments/payment-route'
import { isPaymentOpen } from '../../payments/payment-wait'
import { isWalletPaymentClient } from '../../payments/wallet-hand-off'
import type { PaymentMeans } from '../../points/purchase/payment-means'
import { reconcileSponsorshipOrder } from '../../promo-support/promo-support-calls'
import { sponsorshipCheckAnswer, type SponsorshipOrder } from '../../promo-support/sponsorship-order'
import {
  canResumeSponsorshipPayment,
  missingWalletAdvice,
  paySponsorship,
} from '../../promo-support/sponsorship-payment'
import { useOrderPage } from '../use-order-page'
import { fetchSponsorshipOrder } from './sponsorship-calls'

const PURPOSE = 'production-service'

interface ShownSponsorship {
  order: SponsorshipOrder
  /** How it can be paid now, where that may still be done. */
  means: PaymentMeans | null
}

async function readMeans(): Promise<PaymentMeans | null> {
  if (!isWalletPaymentClient(PURPOSE)) return null
  const capability = await fetchPaymentCapability(PURPOSE)
  return { capability, methods: await listPaymentMethods(capability, true) }
}

const withMeans = async (order: SponsorshipOrder): Promise<ShownSponsorship> => ({
  order,
  means: order.state === 'pending' && order.canResume === true ? await readMeans() : null,
})

const canPay = ({ order, means }: ShownSponsorship): boolean =>
  means !== null && canResumeSponsorshipPayment(order, means.capability, means.methods)

/** What a button has begun: the server is asked for news, or a wallet is open. */
export type SponsorshipUpdate = 'check' | 'resume'

/** A sponsorship that its sponsor looks at, asks after, and goes on paying. */
export function useSponsorshipOrder() {
  const { id = '' } = usePage().options
  const orderId = /^[A-Za-z\d-]{1,160}$/.test(id) ? id : ''
  const updating = shallowRef<SponsorshipUpdate | null>(null)
  const actionMessage = shallowRef('')
  /** The last press got no answer that says whether it is paid. */
  const isUnclear = shallowRef(false)
  let update = Promise.resolve()

  /** Has the server ask the wallet. Whoever pays has that done by `paySponsorship`. */
  const checkPayment = (): Promise<SponsorshipOrder> => noteCheck(orderId, () => reconcileSponsorshipOrder(orderId))

  /** The wallet is asked, too: it knows of a payment before the order does. */
  async function readOrder(): Promise<SponsorshipOrder> {
    const order = await fetchSponsorshipOrder(orderId)
    if (order.state !== 'pending') return order
    return { ...order, ...(await checkPayment().catch(() => order)) }
  }

  const gone = orderId ? '这笔赞助订单已不可访问。' : '找不到这笔赞助订单。'
  const page = useOrderPage<ShownSponsorship>({
    async read() {
      if (!orderId) return { ok: false, isGone: true }
      // What is being asked is newer than what could be read beside it.
      if (updating.value) await update
      try {
        return { ok: true, data: await withMeans(await readOrder()) }
      } catch (error) {
        return { ok: false, isGone: isOrderAccessLost(error) }
      }
    },
    texts: { gone, failed: '暂时无法读取这笔赞助订单，请重试。' },
    changed(shown) {
      actionMessage.value = ''
      isUnclear.value = false
      if (!shown) updating.value = null
    },
    isPaying: () => updating.value === 'resume',
  })
  const { order: shown, message, isReading, captureVisit } = page

  /** Opens the wallet with new parameters, and then has the server ask what became of it. Null: it can't be paid here now. */
  async function resume(before: ShownSponsorship, isCurrent: () => boolean): Promise<SponsorshipOrder | null> {
    const means = await readMeans()
    if (!isCurrent()) return before.order
    const now = { ...before, means }
    page.show(now)
    if (!means || !canPay(now)) return null
    const { capability } = means
    return (await paySponsorship({ orderId, capability, isActive: isCurrent, ended })) ?? before.order
  }

  /** The sponsor has looked back into the app before they paid. */
  const ended = (): void => void page.load({ isForced: true })

  async function ask(before: ShownSponsorship, isResuming: boolean): Promise<void> {
    const isCurrent = captureVisit()
    try {
      const reply = isResuming ? await resume(before, isCurrent) : await checkPayment()
      const next = reply && (await withMeans({ ...before.order, ...reply }))
      if (!isCurrent()) return
      if (next) page.show(next)
      if (!next) actionMessage.value = '当前设备或支付方式暂不可继续付款。'
      else if (!isResuming) actionMessage.value = sponsorshipCheckAnswer(next.order)
    } catch (error) {
      if (!isCurrent()) return
      updating.value = null
      // It may be about the payment: only the order says whether it is gone.
      if (isOrderAccessLost(error)) await page.load({ isForced: true })
      if (!isCurrent() || !shown.value) return
      actionMessage.value = '暂时无法确认订单状态，请稍后查询。'
      isUnclear.value = true
    }
    updating.value = null
  }

  function press(isResuming: boolean): void {
    const before = shown.value
    if (!before || isReading.value || updating.value || (isResuming && !canPay(before))) return
    updating.value = isResuming ? 'resume' : 'check'
    actionMessage.value = ''
    isUnclear.value = false
    update = ask(before, isResuming)
  }

  // What was asked for is dropped then, unless a wallet covers the page.
  onHide(() => {
    if (!isPaymentOpen()) updating.value = null
  })

  return {
    isAllowed: page.isAllowed,
    message,
    isReading,
    updating,
    /** What the last press has come to, or what keeps the order from being paid. */
    actionMessage: computed(() => {
      const { order, means } = shown.value ?? {}
      return actionMessage.value || (order && means ? missingWalletAdvice(order, means.methods) : '')
    }),
    /** Nobody knows yet whether it is paid. */
    isUnclear: computed(() => isUnclear.value || mayBePaid(orderId)),
    order: computed(() => shown.value?.order ?? null),
    canResume: computed(() => shown.value !== null && canPay(shown.value)),
    load: (): void => void page.load(),
    check: (): void => press(false),
    resume: (): void => press(true),
  }
}
