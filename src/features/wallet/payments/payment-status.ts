/*
 * Asks the server for one payment and checks the answer against a schema; a blank id sends no
 * request, and a failed one gives null instead of throwing.
 */
import * as v from 'valibot'
import { getConsumerApiClient } from '@/api/consumer-auth'
import { decodeOrNull, filledTrimmed, lenientOrNull, positiveInteger, trimmedOrNull } from '@/lib/decode'

const statusSchema = v.object({
  paymentId: filledTrimmed,
  state: filledTrimmed,
  providerReference: trimmedOrNull,
  amountMinor: lenientOrNull(positiveInteger),
})
export type PaymentStatus = Readonly<v.InferOutput<typeof statusSchema>>

/** Null when it can't be had. */
export async function fetchPaymentStatus(paymentId: string): Promise<PaymentStatus | null> {
  const id = paymentId.trim()
  if (!id) return null
  try {
    // Encoded, so that a slash in the id can't change the path.
    const { data } = await getConsumerApiClient().request(`/api/v1/payments/${encodeURIComponent(id)}`)
    return decodeOrNull(statusSchema, data)
  } catch {
    return null
  }
}
