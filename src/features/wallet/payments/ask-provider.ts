import { failureFacts, isRefusal, isStillAtIt } from '@/api/api-client-error'
import { getConsumerApiClient } from '@/api/consumer-auth'
import { isOrderSettled } from './order-payment'

const isPriceOld = (error: unknown): boolean => failureFacts(error).serverCode === 'payment_amount_mismatch'

/** The order is gone, or nobody can pay it any more at its old price. */
export const isOrderGone = (error: unknown): boolean => failureFacts(error).status === 404 || isPriceOld(error)

/**
 * Has the server ask the provider what became of a payment, and gives the order as it answers. Where it refuses to ask, it still
 * tells what it has heard: that there is nothing to ask for doesn't mean that the order is gone. Where it can't ask now, or is still
 * asking, only an end counts: an order that is open there may have been paid since. `path` is the order's own.
 */
export async function askProvider(path: string): Promise<unknown> {
  const client = getConsumerApiClient()
  try {
    return (await client.request(`${path}/reconcile`, { method: 'POST' })).data
  } catch (error) {
    const isAsking = isStillAtIt(error)
    if (isRefusal(error) && !isAsking && !isPriceOld(error)) return (await client.request(path)).data
    const { status = 0 } = failureFacts(error)
    const known = isAsking || status === 429 || status >= 500 ? await client.request(path).catch(() => null) : null
    if (isOrderSettled(known?.data)) return known?.data
    throw error
  }
}
