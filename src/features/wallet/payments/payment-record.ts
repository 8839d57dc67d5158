/*
 * Turns a payment of unknown shape into a view for display, or into null when it belongs to
 * another order. `viewPaymentRecord` checks the owner first, then the state and channel, and only
 * then derives the labels. Amount, time and transaction number all hang on one derived flag,
 * `settled`, so a payment that took no money shows none of them.
 */
import { isObjectRecord } from '@/lib/object-record'
import { formatPaymentTime, formatYuanOrNull } from './money-texts'
import { displayableReference } from './order-details'
import { isWalletProvider, WALLETS, type WalletProvider } from './wallets'

/** The server's own record of a payment, as it came. */
export type PaymentRecord = Readonly<Record<string, unknown>>

/** By a wallet, or by the phone's own store. */
export type PaymentChannel = WalletProvider | 'apple'
export const isPaymentChannel = (value: unknown): value is PaymentChannel =>
  value === 'apple' || isWalletProvider(value)
export const paymentMethodName = (channel: PaymentChannel): string =>
  channel === 'apple' ? 'Apple 支付' : WALLETS[channel].label

export type FundsScope = 'sandbox' | 'real'
export const fundsScopeOf = (value: unknown): FundsScope | null =>
  value === 'sandbox' || value === 'real' ? value : null

export interface PaymentRecordView {
  channel: PaymentChannel
  method: string
  state: string
  /** The money was taken. It may have been refunded since. */
  settled: boolean
  fundsScope: FundsScope | null
  amountLabel: string | null
  refundedLabel: string | null
  paidAt: string | null
  transactionNo: string | null
}

const TAKEN = ['succeeded', 'refunded', 'partially_refunded', 'chargeback']

/** Null unless it is the payment of this very order. */
export function viewPaymentRecord(
  payment: unknown,
  payableId: string,
  payableType: string,
  paymentId?: string | null,
): PaymentRecordView | null {
  if (!isObjectRecord(payment) || payment.payableId !== payableId || payment.payableType !== payableType) return null
  const { state, channel } = payment
  if (typeof state !== 'string' || !isPaymentChannel(channel)) return null
  // Without a `paymentId` (null, undefined or empty) any payment of the order will do; with one,
  // another payment of the same order gives null.
  if (paymentId && payment.paymentId !== paymentId) return null
  // Either sign is enough: `captured: true` settles a payment even when its state is "failed".
  const settled = payment.captured === true || TAKEN.includes(state)
  const fundsScope = fundsScopeOf(payment.fundsScope)
  // Compared through `Number` below: a missing value gives NaN and null gives 0, neither above 0,
  // so no refund label appears.
  const { refundedMinor } = payment
  return {
    channel,
    method: paymentMethodName(channel),
    state,
    settled,
    fundsScope,
    amountLabel: settled ? formatYuanOrNull(payment.amountMinor) : null,
    refundedLabel: Number(refundedMinor) > 0 ? formatYuanOrNull(refundedMinor) : null,
    paidAt: settled ? formatPaymentTime(payment.paidAt) : null,
    transactionNo: settled && fundsScope === 'real' ? displayableReference(payment.providerReference) : null,
  }
}
