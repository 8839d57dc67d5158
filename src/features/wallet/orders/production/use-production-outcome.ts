import { computed } from 'vue'
import { withQuery } from '@/lib/query'
import { goUp, openPage, redirectPage, usePage } from '@/platform/page-host'
import { useOrderPage, type OrderReply } from '../use-order-page'
import { fetchPaymentCapability } from '../../payments/payment-route'
import { fetchPaymentStatus } from '../../payments/payment-status'
import { PRODUCTION_SALE } from '../../production/production-orders'
import { isProductionBought } from '../../production/production-states'
import { noteProductionTold } from '../../production/production-told'
import { readProductionStatus } from './read-production'
import { describeProductionOutcome, type ProductionOutcome } from './production-outcome-view'

async function readOutcome(orderId: string): Promise<OrderReply<ProductionOutcome>> {
  const order = await readProductionStatus(orderId)
  if (!order) return { ok: false, isGone: false }
  const { paymentId } = order
  if (!paymentId) return { ok: true, data: { order, payment: null, fundsScope: null } }
  const [{ fundsScope }, payment] = await Promise.all([fetchPaymentCapability(), fetchPaymentStatus(paymentId)])
  return { ok: true, data: { order, payment, fundsScope } }
}

/** Tells the buyer of a production how the order stands, and leads to it. */
export function useProductionOutcome() {
  const page = usePage()
  const { orderId = '' } = page.options
  const { isAllowed, order, message } = useOrderPage({
    read: () => readOutcome(orderId),
    // The view has words of its own.
    texts: { gone: 'unreadable', failed: 'unreadable' },
    end: {
      // Of anything else only the order's own page says what it is.
      isTold: (shown) => ['paid', 'cancelled'].includes(shown.order.state),
      read: (shown) => void noteProductionTold(shown.order.orderId),
    },
    sale: { route: PRODUCTION_SALE, isPaid: (shown) => isProductionBought(shown.order.state) },
  })
  const view = computed(() => describeProductionOutcome(orderId, order.value))

  return {
    isAllowed,
    isLoaded: computed(() => order.value !== null || message.value !== ''),
    view,
    back: () => goUp('/pages/create/work-progress'),
    /** Nobody comes back to "not paid yet" from the page where it was paid. */
    openOrder() {
      const url = orderId ? withQuery('/pages/me/production-order-detail', { id: orderId }) : '/pages/me/my-orders'
      return view.value.kind === 'pending-action' ? redirectPage(page, url) : openPage(url)
    },
  }
}
