/*
 * Posts a progress report in the server's field names and turns the outcome into true or false, so
 * that callers need no error handling.
 */
import { getConsumerApiClient } from '@/api/consumer-auth'
import type { PlaybackProgressReport } from './playback-progress-reporter'
import type { ProgressBody } from './progress-body'

/** False on any failure: the reporter decides whether to send again. */
export async function submitPlaybackProgress(report: PlaybackProgressReport): Promise<boolean> {
  // Positions become whole seconds, not below zero: 12.6 is sent as 13. Sequence and ids pass
  // unchanged, which keeps a repeated report the same.
  const body: ProgressBody = {
    release_id: report.releaseId,
    component_id: report.componentId,
    position: Math.max(0, Math.round(report.positionSeconds)),
    client_sequence: report.sequence,
    playback_session_id: report.playbackSessionId,
    client_event_id: report.clientEventId,
  }
  try {
    await getConsumerApiClient().request('/api/v1/reading-progress', { method: 'POST', body: JSON.stringify(body) })
    return true
  } catch {
    return false
  }
}
