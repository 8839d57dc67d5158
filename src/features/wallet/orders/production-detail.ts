/*
 * Builds the full view of a production order from its record and its payment. `toProductionDetail`
 * decodes the record, starts from the same row that the list shows, and lets the payment or a full
 * deduction replace the status. The rows, the progress and the top-level status all take that
 * final status, so it has to be settled before they are built. Doubt about the payment takes
 * precedence over the other wordings.
 */
import * as v from 'valibot'
import { decodeOrNull, lenientOrNull, trimmedOrNull } from '@/lib/decode'
import { formatPaymentTime, formatYuanShort } from '../payments/money-texts'
import type { FactRow } from '../payments/order-details'
import { viewPaymentRecord, type PaymentRecordView } from '../payments/payment-record'
import {
  isCount,
  productionEstimateLabel,
  productionPendingAmount,
  productionPriceRows,
} from '../production/production-terms'
import { isProductionBought, productionStateOf } from '../production/production-states'
import {
  productionOrderSchema,
  productionStoryLink,
  toProductionOrderItem,
  type ProductionOrderItem,
  type StoryLink,
} from './order-item'

/**
 * Extends the list's schema, so a record that the list refuses is refused here too.
 * `consultantAssigned` keeps null apart from `false`: null means that nobody said, and only
 * `false` can lead to waiting.
 */
const detailSchema = v.object({
  ...productionOrderSchema.entries,
  payment: v.optional(v.unknown()),
  paymentId: trimmedOrNull,
  lastReason: trimmedOrNull,
  storyAssetId: trimmedOrNull,
  refundedMinor: v.optional(v.unknown()),
  cancellationConfirmed: v.fallback(v.boolean(), false),
  consultantAssigned: lenientOrNull(v.boolean()),
  consultant: lenientOrNull(v.object({ name: trimmedOrNull, maskedPhone: trimmedOrNull })),
})
type Wire = v.InferOutput<typeof detailSchema>

export interface OrderProgressStep {
  key: 'created' | 'current'
  title: string
  at: string | null
  description: string
  current: boolean
}

export interface ProductionOrderDetail extends ProductionOrderItem {
  payment: PaymentRecordView | null
  rows: readonly FactRow[]
  notice: string | null
  production: {
    /** As the server has it. */
    state: string
    cancellationConfirmed: boolean
    storyAssetId: string | null
    sourceVersionId: string | null
    story: StoryLink | null
    estimatedQuantityLabel: string | null
    priceRows: readonly FactRow[]
    /** Friends have paid for all of it. */
    fullyCovered: boolean
    /** In fen; 0 when there is nothing to pay, only to confirm. */
    pendingAmountMinor: number | null
    canCancelPending: boolean
    consultant: { name: string; maskedPhone: string | null } | null
    /** Null as long as nobody says. */
    consultantAssigned: boolean | null
    awaitingConsultant: boolean
    progress: readonly OrderProgressStep[]
  }
}

const isDisputed = (payment: PaymentRecordView | null): boolean => payment?.state === 'chargeback'
const isUnderReview = (payment: PaymentRecordView | null): boolean =>
  payment?.state === 'reconciling' || payment?.state === 'unknown'

/**
 * Covers a dispute as well as a review. The two are also tested separately, because a cancelled
 * order hides only the review from its status.
 */
export const isPaymentInDoubt = (payment: PaymentRecordView | null): boolean =>
  isDisputed(payment) || isUnderReview(payment)

type Status = Pick<ProductionOrderItem, 'status' | 'tone'>

/** What is said of the payment as long as nobody can say more of the order. */
function doubtOf(payment: PaymentRecordView | null, state: string): Status | null {
  // A dispute replaces the status even of a cancelled order. A review does not: 'cancelled' with
  // an 'unknown' payment stays '已取消'.
  if (isDisputed(payment)) return { status: '支付争议待核验', tone: 'pending' }
  return isUnderReview(payment) && state !== 'cancelled' ? { status: '支付状态待核验', tone: 'pending' } : null
}

/** Where friends have paid for all of it, its buyer only confirms. */
function coveredStatusOf(pendingAmountMinor: number | null, isCoveredAndPaid: boolean): Status | null {
  // Compared with 0 exactly, because null means that no pending amount is known and must not read
  // as nothing to pay.
  if (pendingAmountMinor === 0) return { status: '待确认', tone: 'pending' }
  return isCoveredAndPaid ? { status: '已确认', tone: 'success' } : null
}

const REASONS = new Map([
  ['refund_pending', '退款结果确认中，请勿重复申请。'],
  ['refund_rejected', '退款未完成，请联系客服处理。'],
  ['support_expired_paid', '赞助抵扣已失效，本单已取消，实际支付款将原路退回。'],
  ['payment_provider_unavailable', '支付暂不可用。'],
])

/**
 * The first match wins: dispute, review, the order's last reason, then the remark on a simulated
 * payment. A sandbox payment with a known reason thus shows the reason alone, and a reason missing
 * from `REASONS` adds nothing.
 */
function noticeOf(payment: PaymentRecordView | null, lastReason: string | null): string | null {
  const isSimulated = payment?.fundsScope === 'sandbox'
  if (isDisputed(payment)) {
    return isSimulated ? '本次为模拟支付，未扣真实资金；支付争议待核验。' : '支付争议待核验，请联系客服处理。'
  }
  if (isUnderReview(payment)) {
    return isSimulated ? '本次为模拟支付，未扣真实资金；支付状态待核验。' : '支付状态待核验，请稍后查看或联系客服。'
  }
  return REASONS.get(lastReason ?? '') ?? (isSimulated ? '本次为模拟支付，未扣真实资金。' : null)
}

function rowsOf(item: ProductionOrderItem, payment: PaymentRecordView | null, refundedMinor: unknown): FactRow[] {
  // The payment's own refund label comes before the order's figure, which is used only if it is a
  // valid count. The row is left out during a dispute, even if a refund is known.
  const refunded = payment?.refundedLabel ?? (isCount(refundedMinor) ? formatYuanShort(refundedMinor) : null)
  return [
    { label: '订单号', value: item.orderNo ?? '-' },
    { label: '支付金额', value: payment?.amountLabel ?? '-' },
    { label: '支付方式', value: payment?.method ?? '-' },
    { label: '支付时间', value: payment?.paidAt ?? '-' },
    { label: '支付交易号', value: payment?.transactionNo ?? '-' },
    { label: '订单状态', value: item.status },
    { label: '定制套餐', value: item.title },
    { label: '订单金额', value: item.amountLabel },
    { label: '创建时间', value: item.createdAt },
    ...(refunded && !isDisputed(payment) ? [{ label: '已退款金额', value: refunded }] : []),
  ]
}

function progressOf(status: string, at: string | null): OrderProgressStep[] {
  const created = {
    key: 'created',
    title: '提交订单',
    at,
    description: '承制订单已提交',
    current: false,
  } as const
  const now = { key: 'current', title: status, at: null, description: '当前订单状态', current: true } as const
  // Without a readable time the first step is dropped, leaving the current status as the only one.
  return at === null ? [now] : [created, now]
}

/**
 * A consultant without a name counts as none. The number is kept only if its four middle digits
 * are already stars; otherwise it becomes null and the name remains.
 */
function consultantOf({ consultant }: Wire): ProductionOrderDetail['production']['consultant'] {
  if (!consultant?.name) return null
  const { name, maskedPhone } = consultant
  // Nobody's whole number is shown.
  return { name, maskedPhone: /^1[3-9]\d\*{4}\d{4}$/.test(maskedPhone ?? '') ? maskedPhone : null }
}

export function toProductionDetail(record: unknown): ProductionOrderDetail | null {
  const order = decodeOrNull(detailSchema, record)
  const item = toProductionOrderItem(record)
  if (!order || !item) return null
  const { state, paymentId, packageSnapshot: terms, consultantAssigned } = order
  // The order's id, the type and the payment id go along so that the payment can be matched: one
  // made for order 'x' leaves the status of 'o' untouched.
  const payment = viewPaymentRecord(order.payment, item.id, 'production_order', paymentId)
  const priceRows = productionPriceRows(terms)
  // A price of 0 isn't enough: there must be price rows to show for it, and the state must count
  // as bought. For example, 30,000 less 1500 and 28,500 leaves 0.
  const fullyCovered = priceRows.length > 0 && terms.priceCnyMinor === 0 && isProductionBought(state)
  const pendingAmountMinor = productionPendingAmount(state, paymentId, terms)
  const consultant = consultantOf(order)
  const { phase } = productionStateOf(state)
  // A partial refund still counts as paid, a full one doesn't, and neither state helps unless the
  // payment is settled.
  const isPaid = payment?.settled === true && ['succeeded', 'partially_refunded'].includes(payment.state)

  // The spread order matters: the replacement must follow `item` to override its `status` and
  // `tone`. When neither function has anything to say, null is spread, which changes nothing.
  const told = {
    ...item,
    ...(doubtOf(payment, state) ?? coveredStatusOf(pendingAmountMinor, fullyCovered && state === 'paid')),
  }
  // `rows` and `progress` are given `told`, not `item`, or they would contradict the status above
  // them. A named consultant makes `consultantAssigned` true whatever the server's flag says.
  // `awaitingConsultant` needs that flag to be `false`, the phase to be 'paid', and the order to
  // be covered or its payment settled.
  return {
    ...told,
    payment,
    rows: rowsOf(told, payment, order.refundedMinor),
    notice: noticeOf(payment, order.lastReason),
    production: {
      state,
      fullyCovered,
      pendingAmountMinor,
      priceRows,
      consultant,
      cancellationConfirmed: order.cancellationConfirmed,
      storyAssetId: order.storyAssetId,
      sourceVersionId: order.sourceVersionId,
      story: productionStoryLink(order),
      estimatedQuantityLabel: productionEstimateLabel(terms),
      canCancelPending: phase === 'unpaid',
      consultantAssigned: consultant ? true : consultantAssigned,
      awaitingConsultant: consultantAssigned === false && phase === 'paid' && (fullyCovered || isPaid),
      progress: progressOf(told.status, formatPaymentTime(order.createdAt)),
    },
  }
}
