import * as v from 'valibot'
import { getConsumerApiClient } from '@/api/consumer-auth'
import { decodeOrNull } from '@/lib/decode'

const text = v.pipe(v.string(), v.trim(), v.nonEmpty())
const statusSchema = v.object({
  paymentId: text,
  state: text,
  providerReference: v.fallback(v.nullish(text, null), null),
  amountMinor: v.fallback(v.nullish(v.pipe(v.number(), v.safeInteger(), v.minValue(1)), null), null),
})
export type PaymentStatus = Readonly<v.InferOutput<typeof statusSchema>>

/** Null when it can't be had. */
export async function fetchPaymentStatus(paymentId: string): Promise<PaymentStatus | null> {
  const id = paymentId.trim()
  if (!id) return null
  try {
    const { data } = await getConsumerApiClient().request(`/api/v1/payments/${encodeURIComponent(id)}`)
    return decodeOrNull(statusSchema, data)
  } catch {
    return null
  }
}
