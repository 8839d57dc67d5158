import * as v from 'valibot'
import { getConsumerApiClient } from '@/api/consumer-auth'
import { readAfterChange } from '@/api/read-after-change'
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
    const path = `/api/v1/payments/${encodeURIComponent(id)}`
    return await readAfterChange(
      path,
      async (reading) => decodeOrNull(statusSchema, (await getConsumerApiClient().request(path, reading)).data),
      (payment) => payment?.state === 'succeeded',
    )
  } catch {
    return null
  }
}
