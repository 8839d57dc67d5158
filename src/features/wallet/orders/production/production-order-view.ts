/*
 * Turns a production order into the texts of its detail page: the large amount, the bill, the
 * facts and the adviser. describeProductionOrder first asks paidAmountOf whether a sum counts as
 * paid, and consults captionsOf only when one does, so an order without a paid sum is captioned
 * 订单金额 at both places. All of it is computed from the order passed in, and nothing is kept between
 * calls.
 */
import { filterOrderDetailRows, type FactRow } from '../../payments/order-details'
import { isPaymentInDoubt, type ProductionOrderDetail } from '../production-detail'

const REFUNDED = '已退款金额'
const FACTS = ['订单号', '创建时间', '支付时间', '支付方式', '支付交易号']

/** What the large amount is, and the one at the end of the bill. */
function captionsOf({ payment, production }: ProductionOrderDetail): [head: string, total: string] {
  // The order of these tests matters: a sandbox payment keeps its simulated caption whatever else
  // holds, and a real one in doubt is caught before it could be called 实付金额.
  if (payment?.fundsScope === 'sandbox') return ['模拟支付金额', '模拟支付金额']
  if (isPaymentInDoubt(payment)) return ['原支付金额', '原支付金额']
  if (payment?.fundsScope === 'real') return ['实付金额', '支付金额']
  return production.fullyCovered ? ['实付金额', '实付金额'] : ['订单金额', '订单金额']
}

/** Only what is known to be paid is called so. */
function paidAmountOf({ payment, production, amountLabel }: ProductionOrderDetail): string | null {
  if (payment?.settled && payment.fundsScope) return payment.amountLabel
  return production.fullyCovered ? amountLabel : null
}

function adviserOf({ payment, production }: ProductionOrderDetail) {
  const { consultant, consultantAssigned, pendingAmountMinor, awaitingConsultant } = production
  if (consultant) {
    const { name, maskedPhone } = consultant
    return { state: '已对接', name, line: maskedPhone ?? '请联系客服核对顾问信息' }
  }
  if (consultantAssigned) return { state: '暂不可用', name: '顾问信息暂不可用', line: '请联系客服核对顾问信息' }
  // Only an explicit false reads as 待指派; an absent or null answer means that it is not known.
  const state = consultantAssigned === false ? '待指派' : '待确认'
  const hint = (): string => {
    if (pendingAmountMinor === 0) return '确认下单后安排顾问联系'
    if (production.canCancelPending && !isPaymentInDoubt(payment)) return '付款后安排顾问联系'
    return awaitingConsultant ? '将在 1 个工作日内与你联系' : '顾问信息待更新'
  }
  return { state, name: '顾问分配中', line: hint() }
}

/** What the page of a production tells of it. */
export function describeProductionOrder(order: ProductionOrderDetail) {
  const { production, title, amountLabel } = order
  const { priceRows, estimatedQuantityLabel } = production
  const rows = filterOrderDetailRows(order.rows)
  const paid = paidAmountOf(order)
  const [headCaption, totalCaption] = paid === null ? ['订单金额', '订单金额'] : captionsOf(order)
  // An empty priceRows falls back on one 套餐金额 row, so the bill always has a price above any
  // refund.
  const bill: FactRow[] = [
    ...(priceRows.length > 0 ? priceRows : [{ label: '套餐金额', value: amountLabel }]),
    ...rows.filter(({ label }) => label === REFUNDED),
  ]
  return {
    amount: paid ?? amountLabel,
    headCaption,
    packageLine: [title, estimatedQuantityLabel].filter(Boolean).join(' · '),
    bill,
    total: { label: totalCaption, value: paid ?? amountLabel },
    facts: rows.filter(({ label }) => FACTS.includes(label)),
    adviser: adviserOf(order),
  }
}
