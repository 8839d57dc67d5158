import * as v from 'valibot'
import { isOutcomeUnknown } from '@/api/api-client-error'
import { getConsumerApiClient } from '@/api/consumer-auth'
import { captureConsumerScope } from '@/api/service-runtime'
import { getConsumerLoginIdentity } from '@/features/account/login-identity'
import { decodePointOrder, type PointOrder } from '../../payments/point-order'
import { describePointOrder, type PointOrderWalletPayment } from '../../payments/point-order-status'
import { createStoredNote } from '../../payments/stored-note'

type Cancelled = Pick<PointOrderWalletPayment, 'paymentId' | 'expectedFundsScope'>
const noteOf = ({ paymentId, expectedFundsScope }: Cancelled): string => JSON.stringify([paymentId, expectedFundsScope])

/** Says that a cancel was sent, and what became of it isn't known. */
export function cancelNoteOf(orderId: string) {
  const owner = [captureConsumerScope().origin, getConsumerLoginIdentity()?.userId, orderId]
  const note = createStoredNote(`lumo.points.cancel.v1:${JSON.stringify(owner)}`, v.string())
  return {
    write: (payment: Cancelled): void => note.write(noteOf(payment)),
    has: (payment: Cancelled): boolean => note.read() === noteOf(payment),
    clear(payment: Cancelled): void {
      try {
        note.clear((stored) => stored === noteOf(payment))
      } catch {
        // It names a payment that can't be made any more.
      }
    },
  }
}

export type CancelAnswer = { kind: 'received'; order: PointOrder } | { kind: 'rejected' | 'unknown' }

async function sendCancel(payment: PointOrderWalletPayment): Promise<CancelAnswer> {
  const { orderId, paymentId: expectedPaymentId, expectedFundsScope } = payment
  try {
    const path = `/api/v1/point-orders/${encodeURIComponent(orderId)}/cancel`
    const body = JSON.stringify({ expectedPaymentId, expectedFundsScope })
    const { data } = await getConsumerApiClient().request(path, { method: 'POST', body })
    const order = decodePointOrder(data)
    const isSame = order.ok && order.data.orderId === orderId && order.data.paymentId === expectedPaymentId
    return isSame ? { kind: 'received', order: order.data } : { kind: 'unknown' }
  } catch (error) {
    // Nobody cancels again while an earlier try is in doubt. So "not now" means that nothing has happened.
    return { kind: isOutcomeUnknown(error) ? 'unknown' : 'rejected' }
  }
}

/** Written down until the server has said how it ended. Fails when the phone refuses the note: nothing is sent then. */
export async function cancelPointOrder(payment: PointOrderWalletPayment): Promise<CancelAnswer> {
  const note = cancelNoteOf(payment.orderId)
  note.write(payment)
  const answer = await sendCancel(payment)
  const isOver = answer.kind === 'received' && !describePointOrder(answer.order).polling
  // Also when somebody else has taken the phone: the note is its owner's.
  if (answer.kind === 'rejected' || isOver) note.clear(payment)
  return answer
}
