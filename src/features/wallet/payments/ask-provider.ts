import { failureFacts, isRefusal } from '@/api/api-client-error'
import { getConsumerApiClient } from '@/api/consumer-auth'

const isPriceOld = (error: unknown): boolean => failureFacts(error).serverCode === 'payment_amount_mismatch'

/** The order is gone, or nobody can pay it any more at its old price. */
export const isOrderGone = (error: unknown): boolean => failureFacts(error).status === 404 || isPriceOld(error)

/**
 * Has the server ask the provider what became of a payment, and gives the order as it answers. Where it refuses to ask, it still
 * tells what it has heard: that there is nothing to ask for doesn't mean that the order is gone. `path` is the order's own.
 */
export async function askProvider(path: string): Promise<unknown> {
  const client = getConsumerApiClient()
  const asked = client.request(`${path}/reconcile`, { method: 'POST' }).catch((error: unknown) => {
    if (isRefusal(error) && !isPriceOld(error)) return client.request(path)
    throw error
  })
  return (await asked).data
}
