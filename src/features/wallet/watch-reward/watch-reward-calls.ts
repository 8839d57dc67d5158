/*
 * Posts one report and turns success or failure into a word for the caller, so that a failed call
 * does not throw.
 */
import { isRefusal } from '@/api/api-client-error'
import { getConsumerApiClient } from '@/api/consumer-auth'
import type { WatchRewardReport } from './watch-reward-records'

const REPORT_TIMEOUT_MS = 6000

/** "rejected": the server will never take this report. */
export async function sendWatchReward(report: WatchRewardReport): Promise<'accepted' | 'rejected' | 'retry'> {
  try {
    const options = { method: 'POST', body: JSON.stringify(report), timeoutMs: REPORT_TIMEOUT_MS }
    await getConsumerApiClient().request('/api/v1/points/rewards/watch', options)
    return 'accepted'
  } catch (error) {
    // Only what isRefusal recognises is final; after other errors the same report may be sent
    // again.
    return isRefusal(error) ? 'rejected' : 'retry'
  }
}
