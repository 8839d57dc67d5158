/*
 * Asks the server what an operation may cost, and turns the answer into request headers and texts
 * for the user. A quote that can't be fetched becomes null, which the other functions accept. The
 * headers and `reservedPointsOf` read the acknowledgement, while the hint and the toast read the
 * quote's own `reservedPoints`.
 */
import * as v from 'valibot'
import { getConsumerApiClient } from '@/api/consumer-auth'
import { decodeOrNull, lenient, lenientOrNull, textIfGiven } from '@/lib/decode'
import { showToast } from '@/platform/messages'
import { createUuid } from '@/platform/random'

const number = lenient(v.number())

export const modelQuoteSchema = v.object({
  operation: textIfGiven,
  state: textIfGiven,
  executable: lenient(v.boolean()),
  reservedPoints: lenientOrNull(v.number()),
  acknowledgement: lenient(
    v.object({
      policyVersion: number,
      reservedPoints: number,
      routeFingerprint: textIfGiven,
      generationScene: textIfGiven,
    }),
  ),
})

/** What a step of AI work may cost. The call that starts the step sends the acknowledgement along. */
export type ModelQuote = v.InferOutput<typeof modelQuoteSchema>

/** Null when there is no quote. */
export async function fetchModelQuote(
  operation: string,
  generationScene?: string,
  signal?: AbortSignal,
): Promise<ModelQuote | null> {
  // A failed or aborted request ends as null too, so callers can't tell it from a missing quote.
  try {
    const body = JSON.stringify({ operation, generationScene })
    const reply = await getConsumerApiClient().request('/api/v1/points/model-quote', { method: 'POST', body, signal })
    return decodeOrNull(modelQuoteSchema, reply.data)
  } catch {
    return null
  }
}

export const reservedPointsOf = (quote: ModelQuote | null): number | null =>
  quote?.acknowledgement?.reservedPoints ?? null

/** The headers of a request that is paid for. */
export function modelBillingHeaders(quote: ModelQuote | null): Record<string, string> & { 'Idempotency-Key': string } {
  // Each call makes a new key. A retry that must count as the same request has to reuse these
  // headers.
  const headers: ReturnType<typeof modelBillingHeaders> = { 'Idempotency-Key': createUuid() }
  const { acknowledgement } = quote ?? {}
  if (!acknowledgement) return headers
  const { policyVersion, reservedPoints, generationScene, routeFingerprint } = acknowledgement
  // Compared with undefined, so that version 0 is still sent.
  if (policyVersion !== undefined) headers['X-Model-Billing-Policy-Version'] = String(policyVersion)
  // Without a maximum, the scene and the fingerprint are left out as well.
  if (reservedPoints === undefined) return headers
  headers['X-Model-Billing-Maximum-Points'] = String(reservedPoints)
  if (generationScene) headers['X-Model-Billing-Generation-Scene'] = generationScene
  if (routeFingerprint) headers['X-Model-Billing-Route-Fingerprint'] = routeFingerprint
  return headers
}

/** Empty when nobody knows. */
export function costHintOf(quote: ModelQuote | null): string {
  // A quote that isn't executable counts as 0, and 0 gives no hint.
  const points = quote?.executable ? (quote.reservedPoints ?? 0) : 0
  return points > 0 ? `本次最高应付 ${points} 积分` : ''
}

export function toastReservedPoints(quote: ModelQuote | null): void {
  // Unlike the hint, a reservation of 0 is shown here.
  if (!quote?.executable || quote.reservedPoints === null) return
  showToast({ text: `本次最高应付 ${quote.reservedPoints} 积分` })
}
