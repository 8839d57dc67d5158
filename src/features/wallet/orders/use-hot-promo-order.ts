import { usePage } from '@/platform/page-host'
import { orderIdFromQuery } from '../payments/order-details'
import { reconcilePromotionOrder } from '../promotion/promotion-checkout'
import { forgetPromotion, isPromotionPayable } from '../promotion/promotion-note'
import type { HotPromoOrderDetail } from './hot-promo-detail'
import { loadOrderDetail } from './order-detail'
import { useOrderPage, type OrderReply } from './use-order-page'

/** Has the server ask the wallet: it knows of a payment before the order does. */
async function readPromotion(orderId: string): Promise<OrderReply<HotPromoOrderDetail>> {
  const reply = await loadOrderDetail('hot-promo', orderId)
  const isPaying = reply.ok && isPromotionPayable(reply.data.status) && reply.data.payment !== null
  return isPaying && (await reconcilePromotionOrder(orderId)).ok ? loadOrderDetail('hot-promo', orderId) : reply
}

/** A promotion of a work. Once its buyer sees how it ended, the same can be bought again. */
export function useHotPromoOrder() {
  const orderId = orderIdFromQuery(usePage().options.id)
  return useOrderPage({
    read: () => readPromotion(orderId),
    texts: { gone: '这笔订单已不可访问。', failed: '暂时无法读取这笔订单，请重试。' },
    end: { isTold: ({ status }) => !isPromotionPayable(status), read: ({ id }) => forgetPromotion(id) },
    sale: { route: 'pages/biz/hot-promo', isPaid: ({ status }) => status === 'paid' },
  })
}
