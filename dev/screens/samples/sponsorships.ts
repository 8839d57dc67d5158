/*
 * Sample data for the detail screen of one sponsorship order. A paid order is the base, and the
 * other order states spread it and overwrite what differs. sampleOf joins them to the route and to
 * an import that runs only when load is called.
 */
import type { SponsorshipOrder } from '@/features/wallet/promo-support/sponsorship-order'
import { LONG_TITLE } from '../sample-works'
import { sampleOf } from '../screen-sample'

const item: SponsorshipOrder = {
  orderId: 'o',
  orderNo: 'SP202612240905001234',
  storyTitle: '雨停之前别回头',
  state: 'paid',
  amountMinor: 6600,
  createdAt: '2026-12-24T01:05:00Z',
  paidAt: '2026-12-24T01:05:20Z',
  refundedAt: null,
  channel: 'wechat',
  payment: { channel: 'wechat', fundsScope: 'real' },
}
/**
 * paidAt has to go back to null, or the spread would carry the payment time of the paid order into
 * one that is still pending.
 */
const pending = { ...item, state: 'pending', paidAt: null, canResume: true }

export default {
  SponsorshipOrderDetailScreen: sampleOf(
    () => import('@/features/wallet/orders/sponsorships/SponsorshipOrderDetailScreen.vue'),
    {
      route: 'pages/me/sponsorship-order-detail',
      states: {
        paid: { item: { ...item, usedMinor: 1800 } },
        pending: { item: pending, canResume: true },
        unclear: { item: pending, canResume: true, unclear: true, actionMessage: '暂时无法确认订单状态，请稍后查询。' },
        refunded: {
          item: { ...item, storyTitle: LONG_TITLE, state: 'refunded', refundedMinor: 6600, refundedAt: item.paidAt },
        },
        loading: { item: null, loading: true },
        failed: { item: null, message: '暂时无法读取这笔赞助订单，请重试。' },
      },
    },
  ),
}
