import { usePage } from '@/platform/page-host'
import { orderIdFromQuery } from '../payments/order-details'
import { notePromotionShown } from '../promotion/promotion-note'
import { loadOrderDetail } from './order-detail'
import { useOrderPage } from './use-order-page'

/** A promotion of a work. Once its buyer sees how it ended, the same can be bought again. */
export function useHotPromoOrder() {
  const orderId = orderIdFromQuery(usePage().options.id)
  return useOrderPage({
    read: () => loadOrderDetail('hot-promo', orderId),
    texts: { gone: '这笔订单已不可访问。', failed: '暂时无法读取这笔订单，请重试。' },
    changed: (order) => order && notePromotionShown(order.id, order.status),
  })
}
