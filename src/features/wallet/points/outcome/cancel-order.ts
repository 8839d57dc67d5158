import * as v from 'valibot'
import { isOutcomeUnknown, isRefusal, isStillAtIt } from '@/api/api-client-error'
import { getConsumerApiClient } from '@/api/consumer-auth'
import { captureConsumerScope } from '@/api/service-runtime'
import { getConsumerLoginIdentity } from '@/features/account/login-identity'
import { noteCheck } from '../../payments/order-checks'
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

async function requestCancel(payment: PointOrderWalletPayment): Promise<PointOrder> {
  const { orderId, paymentId: expectedPaymentId, expectedFundsScope } = payment
  const path = `/api/v1/point-orders/${encodeURIComponent(orderId)}/cancel`
  const body = JSON.stringify({ expectedPaymentId, expectedFundsScope })
  const { data } = await getConsumerApiClient().request(path, { method: 'POST', body })
  const order = decodePointOrder(data)
  const isSame = order.ok && order.data.orderId === orderId && order.data.paymentId === expectedPaymentId
  if (!isSame) throw new Error('point_order_cancel_unread')
  return order.data
}

/** The payments whose cancel is on its way. */
const paymentsBeingCancelled = new Set<string>()

/** `wasSent`: the same cancel was sent before, and got no answer. */
async function sendCancel(payment: PointOrderWalletPayment, wasSent: boolean): Promise<CancelAnswer> {
  const { orderId, paymentId } = payment
  paymentsBeingCancelled.add(paymentId)
  try {
    // The server looks for money before it cancels.
    return { kind: 'received', order: await noteCheck(orderId, () => requestCancel(payment)) }
  } catch (error) {
    // "Not now" says nothing of an earlier try, and "still at it" nothing of any.
    const isRejected = !isStillAtIt(error) && (wasSent ? isRefusal(error) : !isOutcomeUnknown(error))
    return { kind: isRejected ? 'rejected' : 'unknown' }
  } finally {
    paymentsBeingCancelled.delete(paymentId)
  }
}

/**
 * Written down until the server has said how it ended. Called again before that, it sends the same once more, but not while the
 * first one is on its way. Fails when the phone can't read or write the note: nothing is sent then.
 */
export async function cancelPointOrder(payment: PointOrderWalletPayment): Promise<CancelAnswer> {
  if (paymentsBeingCancelled.has(payment.paymentId)) return { kind: 'unknown' }
  const note = cancelNoteOf(payment.orderId)
  const wasSent = note.has(payment)
  if (!wasSent) note.write(payment)
  const answer = await sendCancel(payment, wasSent)
  const isOver = answer.kind === 'received' && !describePointOrder(answer.order).polling
  // Also when somebody else has taken the phone: the note is its owner's.
  if (answer.kind === 'rejected' || isOver) note.clear(payment)
  return answer
}

/** Sends a cancel again of which nobody knows what came. Null where there is none: a note that can't be read asks for nothing. */
export async function repeatCancel(payment: PointOrderWalletPayment): Promise<CancelAnswer | null> {
  try {
    return cancelNoteOf(payment.orderId).has(payment) ? await cancelPointOrder(payment) : null
  } catch {
    return null
  }
}
