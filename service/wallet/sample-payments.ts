/*
 * Dresses up a freshly opened payment as an older one: the fields after the spread win, and a
 * refund is always for the full amount.
 */
import { openPayment, type KeptPayment } from './payments'

type Payable = Parameters<typeof openPayment>[0]

/** A payment as it stands since some time ago. */
export const samplePayment = (payable: Payable, createdAtMs: number, state: KeptPayment['state']): KeptPayment => ({
  ...openPayment(payable),
  paymentId: `${payable.payableId}-payment`,
  state,
  createdAtMs,
  ...(['succeeded', 'refunded', 'chargeback'].includes(state) && { paidAtMs: createdAtMs }),
  refundedMinor: state === 'refunded' ? payable.amountMinor : 0,
})
