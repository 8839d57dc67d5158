import { onScopeDispose, shallowRef } from 'vue'
import { usePageVisit } from '@/features/account/page-visit'
import { readSessionOwner } from '@/features/account/session-currency'
import { requireConsumerSession } from '@/features/account/session-guard'
import { currentRouteForRedirect } from '@/lib/routes/login-redirect'
import { goBack, onBackRequest, onHide, onShow, onUnload, pageStack, usePage } from '@/platform/page-host'
import { useReading } from '@/platform/reading'
import { isPaymentOpen, paymentNews } from '../payments/payment-wait'

/** `isGone`: this person can't read it any more. */
export type OrderReply<Order> = { ok: true; data: Order } | { ok: false; isGone: boolean }

export interface OrderPageOptions<Order> {
  /** Must not fail. */
  read(): Promise<OrderReply<Order>>
  /** Why nothing is shown. */
  texts: { gone: string; failed: string }
  /** The order was read, or it belongs to nobody here any more (null). */
  changed?(order: Order | null): void
  /** Its buyer has read how it has ended: its note can go. */
  end?: { isTold(order: Order): boolean; read(order: Order): void }
  /** Nobody goes back from what they have paid to where it was sold. */
  sale?: { route: string; isPaid(order: Order): boolean }
  /** This page has opened a wallet, or is about to. Another page's payment keeps no order from being read. */
  isPaying?(): boolean
}

/**
 * A page about one order, which is read at each visit. What is shown stays while it is read again, and goes when somebody else
 * signs in. A wallet that covers the page doesn't end the visit.
 */
export function useOrderPage<Order>(options: OrderPageOptions<Order>) {
  const { read, texts, changed, end, sale, isPaying = () => false } = options
  const page = usePage()
  const isAllowed = shallowRef(false)
  const order = shallowRef<Order | null>(null)
  const message = shallowRef('')
  const isReading = shallowRef(false)
  const isCovered = (): boolean => isPaying() && isPaymentOpen()
  const visit = usePageVisit(startAnew, isCovered)
  let isShown = false
  let newest = 0

  function show(next: Order | null): void {
    order.value = next
    changed?.(next)
  }
  /** This person can't read it any more. */
  function lose(): void {
    show(null)
    message.value = texts.gone
  }

  /** Tells whether the order was read. Nobody needs a second reading beside the first, unless something was done meanwhile. */
  async function load({ isForced = false } = {}): Promise<boolean> {
    if (!isShown || !isAllowed.value || (isReading.value && !isForced)) return false
    const isCurrent = visit.capture()
    const own = (newest += 1)
    isReading.value = true
    message.value = ''
    const reply = await read()
    if (own !== newest || !isCurrent()) return false
    isReading.value = false
    if (reply.ok) show(reply.data)
    else if (reply.isGone) lose()
    else if (!order.value) message.value = texts.failed
    return reply.ok
  }

  function dropReading(): void {
    newest += 1
    isReading.value = false
  }
  /** Somebody else is signed in now, or nobody. */
  function startAnew(): void {
    dropReading()
    show(null)
    message.value = ''
    isAllowed.value = readSessionOwner() !== ''
    void load()
  }
  function leave(): void {
    isShown = false
    if (!isCovered()) dropReading()
  }

  useReading(
    () => (order.value && end?.isTold(order.value) ? 'its end' : ''),
    () => order.value && end?.read(order.value),
  )
  let isLeaving = false
  onBackRequest(() => {
    const isAboveSale = pageStack().at(-2)?.route === sale?.route
    if (isLeaving || !isAboveSale || !order.value || !sale?.isPaid(order.value)) return false
    isLeaving = true
    void goBack(2).then(() => (isLeaving = false))
    return true
  })

  // Whichever page has sold it.
  onScopeDispose(paymentNews.add(() => void (isCovered() || load({ isForced: true }))))
  onShow(() => {
    isShown = true
    isAllowed.value = requireConsumerSession(currentRouteForRedirect(page))
    // The payment itself reads the order afterwards.
    if (!isCovered()) void load()
  })
  onHide(leave)
  onUnload(leave)

  return {
    isAllowed,
    order: order as Readonly<typeof order>,
    message: message as Readonly<typeof message>,
    isReading: isReading as Readonly<typeof isReading>,
    load,
    /** What the page has done with it may have changed it. */
    show,
    lose,
    captureVisit: visit.capture,
    isShown: () => isShown,
  }
}
