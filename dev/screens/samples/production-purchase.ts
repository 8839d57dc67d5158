/*
 * Prepares props for the production purchase screen, from choosing a story to an order that
 * already exists. Offers are priced by `offer`, gathered in `quote` and combined with a decoded
 * story and payment methods. The states build on three layers: `none` has no story, `ready` adds a
 * selection with its quote, and `stopped` adds an order that locks the selection.
 */
import { decodeNovelReleaseDetail } from '@/features/consume/content/novel-release-detail'
import { paymentMethodOptionsFor } from '@/features/wallet/payments/payment-methods'
import { UNAVAILABLE_PAYMENT_CAPABILITY } from '@/features/wallet/payments/payment-capability'
import type { ProductionPackage, ProductionQuote } from '@/features/wallet/production/production-quote'
import { LONG_TITLE, sampleStory } from '../sample-works'
import { sampleOf } from '../screen-sample'

/**
 * Derives the price from the unit price for ten episodes. For 6800 the original is 68,000, one
 * twentieth of it is 3400, and less the 5200 sponsorship the amount is 59,400. For 3000 the same
 * steps give 30,000 - 1500 - 5200 = 23,300. A very low unit price would turn the amount negative,
 * as nothing clamps it.
 */
const offer = (id: string, title: string, unitPriceMinor: number, description: string): ProductionPackage => {
  const originalAmountMinor = unitPriceMinor * 10
  const deductions = { wantDeductionMinor: originalAmountMinor / 20, sponsorDeductionMinor: 5200 }
  return {
    id,
    title,
    description,
    quoteToken: '0'.repeat(64),
    recommended: id === 'premium',
    episodes: 10,
    unitPriceMinor,
    originalAmountMinor,
    wantCount: 1280,
    sponsorCount: 3,
    sponsorTotalMinor: 5200,
    ...deductions,
    amountMinor: originalAmountMinor - deductions.wantDeductionMinor - deductions.sponsorDeductionMinor,
  }
}
/**
 * `quantity` matches the ten episodes fixed in `offer`, and `sourceVersionId` matches the version
 * selected in `ready`. Changing either means changing its counterpart.
 */
const quote: ProductionQuote = {
  sourceVersionId: 'v1',
  pricingRevision: 1,
  edition: 'reader',
  quantity: 10,
  recommendedQuantity: 8,
  minimumQuantity: 10,
  fundsScope: 'real',
  pendingOrderId: null,
  packages: [
    offer('premium', '精品定制', 6800, '导演把关分镜，角色形象全片一致，配乐与旁白单独制作'),
    offer('standard', '标准定制', 3000, '按故事章节改编，两周内交付成片'),
  ],
}
/**
 * Raises the sponsor deduction to cover whatever the first deduction leaves, so the rows still sum
 * to zero: 68,000 - 3400 = 64,600 for the premium offer and 28,500 for the standard one.
 */
const free = quote.packages.map((one) => ({
  ...one,
  amountMinor: 0,
  sponsorDeductionMinor: one.originalAmountMinor - one.wantDeductionMinor,
}))
/**
 * Passing through the decoder gives the screen the decoded form instead of a hand-made copy of it.
 * `versionId` is `v1`, the same as the quote and the first source.
 */
const storyDetail = decodeNovelReleaseDetail({
  releaseId: sampleStory.releaseId,
  versionId: 'v1',
  publicContentCard: sampleStory,
  novelDetail: {
    chapterCount: 8,
    wordCount: 12_345,
    engagement: { wishCount: 7, viewer: null },
    adaptation: { state: 'wishable', dramaReleaseId: null },
  },
})
/**
 * One short id yields both keys: `source('2', ...)` has story `s2` and version `v2`. Selection
 * goes by the version id, so `v1` picks the first source.
 */
const source = (id: string, title: string) => ({
  storyId: `s${id}`,
  versionId: `v${id}`,
  title,
  releaseId: null,
  coverUrl: null,
  coverMediaId: null,
})
const sources = [source('1', '雨停之前'), source('2', LONG_TITLE), source('3', '夜车')]
/**
 * Starts from the unavailable capability and switches on only what a sandbox payment needs; the
 * two fields must follow the spread to take effect.
 */
const sandbox = { ...UNAVAILABLE_PAYMENT_CAPABILITY, mode: 'sandbox', paymentEnabled: true } as const
const paymentMethods = paymentMethodOptionsFor(sandbox, true)
const none = {
  sources: [],
  selectedVersionId: '',
  selectedId: '',
  paymentMethods,
  selectedPaymentMethod: 'alipay',
} as const
const ready = { ...none, sources, selectedVersionId: 'v1', storyDetail, quote, selectedId: 'premium', canPay: true }
/**
 * Inherits `canPay: true` from `ready`, so the expired state has to turn it off explicitly.
 */
const stopped = { ...ready, orderId: 'o', selectionLocked: true }

export default {
  ProductionPurchaseScreen: sampleOf(
    () => import('@/features/wallet/production/purchase/ProductionPurchaseScreen.vue'),
    {
      route: 'pages/me/pro-production-purchase',
      states: {
        ready: { ...ready, paymentNote: '当前为沙箱测试，不会扣真实资金。' },
        free: { ...ready, quote: { ...quote, packages: free } },
        family: { ...ready, storyDetail: null, quote: { ...quote, edition: 'family' } },
        loading: { ...none, loading: true },
        choosing: { ...none, sources, hasMoreSources: true },
        empty: none,
        failed: { ...none, canRetry: true, errorMessage: '暂时无法读取可承制的故事，请重试。' },
        unpaid: { ...stopped, unclear: true, errorMessage: '支付结果暂未确认，请查询订单状态。' },
        expired: { ...stopped, canPay: false, quoteExpired: true, errorMessage: '本单使用的赞助已到期，请重新报价。' },
        pending: { ...stopped, pendingOrder: true, errorMessage: '已找回上次提交的承制订单，请查看订单状态。' },
        readOnly: {
          ...none,
          sources,
          errorMessage: '支付环境暂不可用，可以查看原订单。',
          readOnlyOrders: [
            { orderId: 'a', fundsScope: 'real' },
            { orderId: 'b', fundsScope: 'sandbox' },
          ],
        },
      },
    },
  ),
}
