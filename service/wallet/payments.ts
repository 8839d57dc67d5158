import { randomUUID } from 'node:crypto'
import { Refusal } from '../replies'

/** The wallets that take payments, in the order in which the app expects them. */
export const CHANNELS = ['alipay', 'wechat'] as const
export type Channel = (typeof CHANNELS)[number]
export type FundsScope = 'real' | 'sandbox'

/** One payment at a provider, for an order of any kind. */
export interface KeptPayment {
  paymentId: string
  ownerId: string
  payableType: 'point_order' | 'sponsorship' | 'production_order' | 'promotion_order'
  payableId: string
  /** The phone's own store takes money, too, but not through a wallet. */
  channel: Channel | 'apple'
  fundsScope: FundsScope
  amountMinor: number
  refundedMinor: number
  state: 'pending' | 'succeeded' | 'failed' | 'cancelled' | 'refunded' | 'chargeback'
  createdAtMs: number
  paidAtMs?: number
  /** What the provider knows. Nobody here has heard of it while the payment is pending. */
  outcome?: { isPaid: boolean; atMs: number }
}

type PaymentOrder = Pick<
  KeptPayment,
  'ownerId' | 'payableType' | 'payableId' | 'channel' | 'fundsScope' | 'amountMinor'
>

export const openPayment = (order: PaymentOrder): KeptPayment => ({
  ...order,
  paymentId: randomUUID(),
  refundedMinor: 0,
  state: 'pending',
  createdAtMs: Date.now(),
})

/** The provider sends word by itself, but not at once. */
const WORD_TAKES_MS = 5000

export function hearOfPayment(payment: KeptPayment, isAsking: boolean): void {
  const { state, outcome } = payment
  if (state !== 'pending' || !outcome) return
  if (!isAsking && Date.now() < outcome.atMs + WORD_TAKES_MS) return
  payment.state = outcome.isPaid ? 'succeeded' : 'failed'
  if (outcome.isPaid) payment.paidAtMs = outcome.atMs
}

/** Nobody can pay it any more. Money that has been paid already counts. */
export function closePayment(payment: KeptPayment): void {
  hearOfPayment(payment, true)
  if (payment.state === 'pending') payment.state = 'cancelled'
}

/** What happens in the other app. */
export function payAtProvider(payment: KeptPayment, isPaid: boolean): void {
  if (payment.state !== 'pending' || payment.outcome) throw new Refusal(409, 'payment_closed', '这笔支付已结束')
  payment.outcome = { isPaid, atMs: Date.now() }
}

const ACTION_LIFE_MS = 5 * 60_000

/** The parameters that each wallet takes. */
const PARAMETERS: Record<Channel, (payment: KeptPayment, timestamp: string) => object> = {
  alipay({ paymentId, amountMinor }, timestamp) {
    const order = {
      out_trade_no: paymentId,
      total_amount: (amountMinor / 100).toFixed(2),
      timestamp,
      sign: randomUUID(),
    }
    return { orderString: String(new URLSearchParams(order)) }
  },
  wechat({ paymentId }, timestamp) {
    const app = { appid: 'wx-tavlo-local', partnerid: '1900000000', package: 'Sign=WXPay' }
    const orderInfo = { ...app, prepayid: paymentId, noncestr: randomUUID(), timestamp, sign: randomUUID() }
    return { expiresAt: new Date(Date.now() + ACTION_LIFE_MS).toISOString(), orderInfo }
  },
}

/** What the phone hands to the other app: the same payment, with parameters that are good for a while. */
export function clientActionOf(payment: KeptPayment) {
  const { channel, fundsScope } = payment
  if (channel === 'apple') throw new Error('The phone pays its own store itself')
  const timestamp = String(Math.floor(Date.now() / 1000))
  return { type: `${channel}_app`, fundsScope, ...PARAMETERS[channel](payment, timestamp) }
}

const isTaken = ({ state }: KeptPayment): boolean => ['succeeded', 'refunded', 'chargeback'].includes(state)

export function describePayment(payment: KeptPayment) {
  const { ownerId: _ownerId, createdAtMs, paidAtMs, outcome: _outcome, ...record } = payment
  return {
    ...record,
    captured: isTaken(payment),
    paidAt: paidAtMs === undefined ? null : new Date(paidAtMs).toISOString(),
    providerReference: isTaken(payment) ? `4200${createdAtMs}${String(payment.amountMinor).padStart(11, '0')}` : null,
  }
}
