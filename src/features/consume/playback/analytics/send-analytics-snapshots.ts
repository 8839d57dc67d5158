/*
 * Posts one batch of snapshots and turns a failed request into an outcome instead of throwing, so
 * the queue can decide what to keep.
 */
import { isRefusal } from '@/api/api-client-error'
import { getConsumerApiClient } from '@/api/consumer-auth'
import { mayRecordPlayback } from './analytics-actor'
import type { AnalyticsSnapshot } from './analytics-snapshot'

/** "discard": the server will never take them. */
export type UploadOutcome = 'sent' | 'retry' | 'discard'

/**
 * The queue waits for this request before it sends another, so a hanging one would hold up the
 * rest.
 */
const TIMEOUT_MS = 6000

export async function sendAnalyticsSnapshots(
  snapshots: readonly AnalyticsSnapshot[],
  authenticated: boolean,
): Promise<UploadOutcome> {
  // Asked again here because a snapshot may have waited in the queue since it was recorded.
  if (snapshots.some(({ platform }) => platform === 'android') && !mayRecordPlayback()) return 'discard'
  try {
    await getConsumerApiClient().request('/api/v1/playback-analytics/sessions', {
      method: 'POST',
      body: JSON.stringify({ snapshots }),
      auth: authenticated ? 'session' : 'anonymous',
      credentials: 'omit',
      skipAuthRefresh: true,
      timeoutMs: TIMEOUT_MS,
    })
    return 'sent'
  } catch (error) {
    // Their viewer may be signed in again later.
    return isRefusal(error) ? 'discard' : 'retry'
  }
}
