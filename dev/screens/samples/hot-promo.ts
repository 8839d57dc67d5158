/*
 * Lays out the promotion purchase screen from an empty shop to an unsettled order. The states
 * build up in three steps, none, ready and stopped, each spreading the one before, so a field
 * changed early carries through to the later ones.
 */
import { UNAVAILABLE_PAYMENT_CAPABILITY } from '@/features/wallet/payments/payment-capability'
import { paymentMethodOptionsFor } from '@/features/wallet/payments/payment-methods'
import { LONG_TITLE } from '../sample-works'
import { sampleOf } from '../screen-sample'

/**
 * Payment is switched on in sandbox mode over the unavailable defaults, so the payment options
 * below are worked out for a sandbox that can pay.
 */
const sandbox = { ...UNAVAILABLE_PAYMENT_CAPABILITY, mode: 'sandbox', paymentEnabled: true } as const
const titles = ['雨停之前别回头', LONG_TITLE, '末班车开往昨天', '盐湖来信', '第七把钥匙', '旧书店不打烊', '守塔人']
const works = titles.map((title, index) => ({ releaseId: `r${index}`, title }))
const packages = [
  { id: 'a', amountMinor: 900, exposure: 300 },
  { id: 'b', amountMinor: 2800, exposure: 1000 },
  { id: 'c', amountMinor: 12_800, exposure: 5000 },
]
const none = {
  packages: [],
  works: [],
  selectedReleaseId: '',
  selectedId: '',
  selectedPaymentMethod: 'alipay' as const,
  paymentMethods: paymentMethodOptionsFor(sandbox, true),
}
/**
 * The selected ids must exist in the lists: r0 is the first title and b the middle package.
 */
const ready = {
  ...none,
  packages,
  works,
  selectedReleaseId: 'r0',
  selectedId: 'b',
  canPay: true,
  paymentNote: '当前为沙箱测试，不会扣真实资金。',
}
/**
 * An order already exists, so the selection is locked. The unclear and dearer states differ in
 * what may follow: dearer takes canPay away and offers a retry.
 */
const stopped = { ...ready, orderId: 'o', selectionLocked: true }

export default {
  HotPromoScreen: sampleOf(() => import('@/features/wallet/promotion/HotPromoScreen.vue'), {
    route: 'pages/biz/hot-promo',
    states: {
      ready,
      choosing: { ...ready, selectedReleaseId: '', canPay: false, message: '请选择一部已发布的视频。' },
      loading: { ...none, loading: true },
      empty: { ...none, packages, selectedId: 'a', message: '请先发布一部视频，再为作品购买助推。' },
      failed: { ...none, canRetry: true, errorMessage: '当前暂时无法支付，请稍后再试。' },
      earlier: {
        ...ready,
        errorMessage: '作品列表暂不可用',
        canRetry: true,
        lastPurchase: { orderId: 'o', text: '上次的助推订单已支付。', read() {} },
      },
      paying: { ...ready, submitting: true, selectionLocked: true },
      unclear: { ...stopped, unclear: true, errorMessage: '支付结果暂未确认，请查询订单状态。' },
      dearer: { ...stopped, canPay: false, canRetry: true, errorMessage: '价格已更新，请刷新页面核对后再支付。' },
    },
  }),
}
