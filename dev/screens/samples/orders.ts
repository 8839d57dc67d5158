/*
 * Sends handwritten order records through the wallet's own converters, so the screens receive the
 * same item shapes as those functions produce. `promotion`, `production` and `points` imitate the
 * raw records, and `listOf` gathers converted rows into the list state. The detail screen reuses
 * `promotion` with a different converter.
 */
import { toHotPromoDetail } from '@/features/wallet/orders/hot-promo-detail'
import { toHotPromoOrderItem, toPointOrderItem, toProductionOrderItem } from '@/features/wallet/orders/order-item'
import { LONG_TITLE } from '../sample-works'
import { sampleOf } from '../screen-sample'

const shell = { bodyMode: 'overlay', insetTop: 'chrome' } as const
/**
 * 01:05 UTC is 09:05 in China, the time that also appears in `digits` after the day, so order
 * number and creation time agree.
 */
const createdAt = '2026-12-24T01:05:00.000Z'
const digits = '202612240905001234'

/**
 * Belongs to promotion `o1`: `payableId` repeats that order id, and 2800 equals the price in its
 * package. Amounts are in fen, so this is 28 yuan.
 */
const payment = {
  paymentId: 'p',
  payableId: 'o1',
  payableType: 'promotion_order',
  channel: 'alipay',
  state: 'succeeded',
  fundsScope: 'sandbox',
  amountMinor: 2800,
  paidAt: createdAt,
}
/**
 * `more` is spread last, so it can add a payment or replace a default such as `workTitle`. It is
 * typed as a plain `object`, which leaves its keys unchecked.
 */
const promotion = (orderId: string, state: string, more: object = {}) => ({
  orderId,
  orderNo: `HP${digits}`,
  state,
  createdAt,
  workTitle: '雨停之前别回头',
  tierLabel: '标准助推',
  packageSnapshot: { priceCnyMinor: 2800, exposureCommitment: 1000 },
  ...more,
})
const production = (orderId: string, state: string, title: string) => ({
  orderId,
  orderNo: `PD${digits}`,
  state,
  createdAt,
  sourceVersionId: 'v',
  story: { sourceVersionId: 'v', title },
  packageSnapshot: { title: '精品定制', priceCnyMinor: 1_285_000 },
})
const points = {
  orderId: 'o',
  orderNo: `PT${digits}`,
  state: 'pending',
  createdAt,
  paymentChannel: 'wechat',
  priceSnapshot: { priceCnyMinor: 600 },
}

/**
 * A list at rest with nothing loaded. `page` is null here, while `listOf([])` gives a page with no
 * items, which is how `empty` differs from a list that has not loaded.
 */
const none = { items: [], nextCursor: null, page: null, running: null, failed: null }
const listOf = (
  rows: readonly (ReturnType<typeof toProductionOrderItem> | ReturnType<typeof toHotPromoOrderItem>)[],
) => {
  // A converter may give no row; `?? []` turns that into an empty array, which `flatMap` drops. A
  // record that fails to convert therefore vanishes from the sample without an error.
  const items = rows.flatMap((row) => row ?? [])
  return { ...none, items, page: { items, nextCursor: null } }
}
const promotions = listOf([
  toHotPromoOrderItem(promotion('o1', 'paid', { payment, sandboxExposureSimulated: true })),
  toHotPromoOrderItem(promotion('o2', 'reserved')),
  toHotPromoOrderItem(promotion('o3', 'refunded')),
])

/**
 * The two list failures differ in `load`: `more` comes with the rows already shown, `first` with
 * none. The points state drops an unconverted row inline instead of calling `listOf`, so its
 * `page` stays null.
 */
export default {
  MyOrdersScreen: sampleOf(() => import('@/features/wallet/orders/MyOrdersScreen.vue'), {
    route: 'pages/me/my-orders',
    shell,
    states: {
      promotions: { activeTab: 'hot-promo', list: promotions },
      productions: {
        activeTab: 'production',
        list: {
          ...listOf([
            toProductionOrderItem(production('o1', 'in_production', LONG_TITLE)),
            toProductionOrderItem(production('o2', 'delivered', '一口气读完')),
          ]),
          nextCursor: null,
          failed: { load: 'more', why: { ok: false, reason: 'request-failed', status: 422 } },
        },
      },
      points: { activeTab: 'points', list: { ...none, items: [toPointOrderItem(points)].flatMap((row) => row ?? []) } },
      empty: { activeTab: 'points', list: listOf([]) },
      loading: { activeTab: 'hot-promo', list: { ...none, running: 'first' } },
      failed: {
        activeTab: 'production',
        list: { ...none, failed: { load: 'first', why: { ok: false, reason: 'request-failed' } } },
      },
    },
  }),
  HotPromoOrderDetailScreen: sampleOf(() => import('@/features/wallet/orders/HotPromoOrderDetailScreen.vue'), {
    route: 'pages/me/hot-promo-order-detail',
    shell,
    states: {
      simulated: { item: toHotPromoDetail(promotion('o1', 'paid', { payment, sandboxExposureSimulated: true })) },
      refunded: { item: toHotPromoDetail(promotion('o3', 'refunded', { workTitle: LONG_TITLE })) },
      loading: { item: null, loading: true },
      failed: { item: null, message: '暂时无法读取这笔订单，请重试。' },
    },
  }),
}
