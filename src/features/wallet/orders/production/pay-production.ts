import type { PaymentProviderCapability, WalletProvider } from '../../payments/payment-capability'
import {
  listPaymentMethods,
  missingAppsAdvice,
  readPaymentMethod,
  savePaymentMethod,
  type PaymentMethodOption,
} from '../../payments/payment-methods'
import { fetchPaymentCapability } from '../../payments/payment-route'
import { isWalletPaymentClient } from '../../payments/wallet-hand-off'
import { checkoutProductionOrder, productionPaymentRoute } from '../../production/production-checkout'

const PURPOSE = 'production-service'

/** The way that the buyer chooses, or why there is none. Nobody has to say why they want none. */
type Choice = { route: WalletProvider | 'sandbox' } | { why: string }

async function chooseWay(
  capability: PaymentProviderCapability,
  { isActive, chooseMethod }: PendingProduction,
): Promise<Choice> {
  if (capability.mode === 'sandbox' && capability.paymentEnabled) return { route: 'sandbox' }
  if (!isWalletPaymentClient(PURPOSE)) return { why: '请在Tavlo App 的「我的订单」继续支付这笔订单。' }
  const methods = await listPaymentMethods(capability, true, readPaymentMethod() ?? undefined)
  const open = methods.filter(({ disabled }) => !disabled)
  if (!isActive()) return { why: '' }
  const [first] = open
  if (!first) return { why: missingAppsAdvice(methods) ?? '当前暂时没有可用的支付方式。' }
  const method = open.length === 1 ? first.id : await chooseMethod(methods)
  if (!method || !isActive()) return { why: '' }
  const { route, blockedMessage } = productionPaymentRoute(capability, true, method)
  if (route === 'blocked') return { why: blockedMessage ?? '' }
  savePaymentMethod(method)
  return { route }
}

export interface PendingProduction {
  orderId: string
  /** In fen. 0: there is nothing to pay, only to confirm. */
  amountMinor: number
  isActive(): boolean
  /** Asks its buyer, if there is more than one wallet. Null: they want none. */
  chooseMethod(methods: readonly PaymentMethodOption[]): Promise<WalletProvider | null>
  /** Hears that a payment has ended which was still open when its buyer came back. */
  ended(): void
}

export interface ProductionPayment {
  /** What there is to say; '' when all is well. */
  line: string
  /** Nobody knows yet whether it is paid. */
  isUnclear?: boolean
}

/** Pays for an order that waits for it, or confirms one that costs nothing. */
export async function payProduction(pending: PendingProduction): Promise<ProductionPayment> {
  const { orderId, amountMinor, isActive, ended } = pending
  const order = { orderId, expectedAmountMinor: amountMinor, isActive, ended }
  if (amountMinor === 0) {
    const confirmed = await checkoutProductionOrder({ ...order, route: 'none' })
    if (confirmed.ok) return { line: '' }
    const isUnclear = confirmed.kind === 'unknown-outcome'
    return { line: isUnclear ? '下单结果待核对，请刷新订单状态。' : confirmed.message, isUnclear }
  }
  const capability = await fetchPaymentCapability(PURPOSE)
  if (!isActive()) return { line: '' }
  const choice = await chooseWay(capability, pending)
  if ('why' in choice) return { line: choice.why }
  const expectedFundsScope = capability.fundsScope ?? undefined
  const payment = await checkoutProductionOrder({ ...order, route: choice.route, expectedFundsScope })
  if (payment.ok) return { line: '' }
  // Elsewhere its buyer is sent to the order. Here they are there.
  const line = payment.message.replace('请查询订单状态', '请刷新订单状态')
  return { line, isUnclear: payment.kind === 'unknown-outcome' }
}
