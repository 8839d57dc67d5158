/*
 * Asks the server for an ad and reports back that it was seen. Neither call throws when the
 * request fails: selection falls back to one shared "nothing" answer, and reporting to ok: false,
 * so playback can go on without handling errors.
 */
import { getConsumerApiClient } from '@/api/consumer-auth'
import { hasConsumerSession } from '@/features/account/session-guard'
import { isObjectRecord } from '@/lib/object-record'
import { withQuery } from '@/lib/query'
import { trimmedOr } from '@/lib/text-values'

export type AdSelection =
  | { isAvailable: true; campaignId: string; impressionId: string; landingUrl: string | null }
  | { isAvailable: false; reason: 'advertiser_provider_unavailable' }

/**
 * Stands for guests, failed requests and incomplete answers alike; the reason doesn't tell them
 * apart.
 */
const NOTHING: AdSelection = { isAvailable: false, reason: 'advertiser_provider_unavailable' }

/** Asks which ad belongs between two episodes. Guests get none. */
export async function selectInterEpisodeAd(placement: string): Promise<AdSelection> {
  if (!hasConsumerSession()) return NOTHING
  try {
    const { data } = await getConsumerApiClient().request(withQuery('/api/v1/ads/select', { placement }))
    if (!isObjectRecord(data)) return NOTHING
    const campaignId = trimmedOr(data.campaignId)
    const impressionId = trimmedOr(data.impressionId)
    // Both ids are required, while a missing landing address just becomes null.
    if (!campaignId || !impressionId) return NOTHING
    return { isAvailable: true, campaignId, impressionId, landingUrl: trimmedOr(data.creativeUrl) || null }
  } catch {
    return NOTHING
  }
}

export interface AdEvent {
  impressionId: string
  kind: 'impression'
}

export async function reportAdEvent({ impressionId, kind }: AdEvent): Promise<{ ok: boolean; deduplicated: boolean }> {
  // A blank id is turned down without a request.
  if (!impressionId.trim()) return { ok: false, deduplicated: false }
  try {
    const body = JSON.stringify({ impressionId, kind })
    const { data } = await getConsumerApiClient().request('/api/v1/ad-events', { method: 'POST', body })
    // Any answer that arrives without an error counts as ok; deduplicated needs a literal true
    // from the server.
    return { ok: true, deduplicated: isObjectRecord(data) && data.deduplicated === true }
  } catch {
    return { ok: false, deduplicated: false }
  }
}
