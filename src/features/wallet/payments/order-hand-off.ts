import { isObjectRecord } from '@/lib/object-record'
import { hasPaymentProvider } from '@/platform/wallet-apps'
import type { WalletProvider } from './payment-capability'
import type { FundsScope } from './payment-record'
import { notPaid, unclearPayment, type OrderPaymentFailure } from './order-payment'
import { isFutureInstant, isWechatOrderInfo, requestAlipayAppPayment, requestWechatAppPayment } from './wallet-hand-off'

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
  const { orderId, provider, isActive } = handOff
  const open = provider === 'wechat' ? prepareWechat(handOff) : prepareAlipay(handOff)
  if (typeof open !== 'function') return open
  const left = (): OrderPaymentFailure => unclearPayment(orderId, '页面已离开，请查询订单状态。')
  if (!isActive()) return left()
  if (!(await hasPaymentProvider(provider === 'wechat' ? 'wxpay' : 'alipay'))) {
    const text = provider === 'wechat' ? '当前安装包暂不支持微信支付。' : '当前暂不支持支付宝支付。'
    return notPaid('blocked_by_env', orderId, text)
  }
  if (!isActive()) return left()
  try {
    await open()
  } catch {
    // A wallet that breaks may have been paid in all the same.
  }
  return null
}

type Opening = OrderPaymentFailure | (() => Promise<unknown>)
const mismatch = (orderId: string): OrderPaymentFailure => unclearPayment(orderId, '支付信息暂未确认，请查询订单状态。')

function prepareWechat({ orderId, clientAction, fundsScope }: OrderHandOff): Opening {
  const action = isObjectRecord(clientAction) ? clientAction : {}
  const { orderInfo } = action
  if (action.type !== 'wechat_app' || !isWechatOrderInfo(orderInfo)) return mismatch(orderId)
  if (!isFutureInstant(action.expiresAt)) {
    return notPaid('blocked_by_env', orderId, '微信支付参数已过期，请刷新页面后重试。')
  }
  return action.fundsScope === fundsScope ? () => requestWechatAppPayment(orderInfo) : mismatch(orderId)
}

function prepareAlipay({ orderId, clientAction, fundsScope }: OrderHandOff): Opening {
  const { type, orderString, ...action } = isObjectRecord(clientAction) ? clientAction : {}
  const hasOrder = type === 'alipay_app' && typeof orderString === 'string' && orderString.trim() !== ''
  if (!hasOrder || action.fundsScope !== fundsScope) return mismatch(orderId)
  return () => requestAlipayAppPayment(orderString, fundsScope === 'sandbox' ? 'sandbox' : 'production')
}
