import { hasPaymentProvider } from '@/platform/wallet-apps'
import type { FundsScope } from './payment-record'
import { notPaid, unclearPayment, type OrderPaymentFailure } from './order-payment'
import { expiredText, readPreparedPayment, refusalsOf, WALLETS, type WalletProvider } from './wallets'

export interface OrderHandOff {
  orderId: string
  provider: WalletProvider
  /** What the server has prepared for the wallet. */
  clientAction: unknown
  fundsScope: FundsScope | null
  /** False once the buyer has left, or somebody else is signed in. */
  isActive(): boolean
}

/** Takes an order to a wallet. Null once the wallet was open, also if it reports a failure: then ask the server what was paid. */
export async function handOffOrder(handOff: OrderHandOff): Promise<OrderPaymentFailure | null> {
  const { orderId, provider, clientAction, fundsScope, isActive } = handOff
  const prepared = readPreparedPayment(provider, clientAction)
  if (prepared?.isExpired) return notPaid('blocked_by_env', orderId, expiredText(provider))
  if (prepared?.fundsScope !== fundsScope) return unclearPayment(orderId, '支付信息暂未确认，请查询订单状态。')
  const left = (): OrderPaymentFailure => unclearPayment(orderId, '页面已离开，请查询订单状态。')
  if (!isActive()) return left()
  if (!(await hasPaymentProvider(WALLETS[provider].app))) {
    return notPaid('blocked_by_env', orderId, refusalsOf(provider).app)
  }
  if (!isActive()) return left()
  try {
    await prepared.open()
  } catch {
    // A wallet that breaks may have been paid in all the same.
  }
  return null
}
