import { failureFacts, isRefusal } from '@/api/api-client-error'
import { requestOrder } from './request-order'

/** The order is gone, or nobody can pay it any more at its old price. */
export function isOrderGone(error: unknown): boolean {
  const { status, serverCode } = failureFacts(error)
  return status === 404 || serverCode === 'payment_amount_mismatch'
}

/**
 * Has the server ask the provider what became of a payment, and gives the order as it answers. Where it refuses to ask, it still
 * tells what it has heard. `path` is the order's own.
 */
export async function askProvider(path: string): Promise<unknown> {
  const asked = requestOrder(`${path}/reconcile`, { method: 'POST' }).catch((error: unknown) => {
    if (isRefusal(error) && !isOrderGone(error)) return requestOrder(path)
    throw error
  })
  return (await asked).data
}
