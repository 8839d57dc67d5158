import * as v from 'valibot'
import type { RequestClient } from '@/api/request-client'
import { decodeOrNull, filledTrimmed } from '@/lib/decode'
import { isObjectRecord } from '@/lib/object-record'

const count = v.pipe(v.number(), v.safeInteger(), v.gtValue(0))

export const ceremonyVoiceQuoteSchema = v.object({
  /** The most that the voice may cost. */
  reservedPoints: count,
  policyVersion: count,
  rateCatalogVersion: filledTrimmed,
  /** Whether anything is charged. */
  billingRequired: v.boolean(),
  providerEnabled: v.boolean(),
  /** Whether what is charged for can be done. */
  executable: v.boolean(),
})
/** What it costs that these words are spoken at the premiere. */
export type CeremonyVoiceQuote = Readonly<v.InferOutput<typeof ceremonyVoiceQuoteSchema>>

/** Throws when there is no voice now, or no price for it. */
export async function requestCeremonyVoiceQuote(
  request: RequestClient['request'],
  words: { creatorWords: string; curtainThanks: string },
): Promise<CeremonyVoiceQuote> {
  const body = JSON.stringify(words)
  const { data } = await request('/api/v1/premieres/ceremony-voice-quote', { method: 'POST', body })
  const quote = decodeOrNull(
    ceremonyVoiceQuoteSchema,
    isObjectRecord(data) && isObjectRecord(data.data) ? data.data : data,
  )
  if (!quote) throw new Error('ceremony_billing_quote_invalid')
  if (!quote.providerEnabled || (quote.billingRequired && !quote.executable)) {
    throw new Error('ceremony_billing_quote_unavailable')
  }
  return quote
}
