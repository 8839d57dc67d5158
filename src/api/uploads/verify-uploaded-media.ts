/*
 * Polls an upload session until its media is ready, and hands back the media id. Each round checks
 * for a cancelled signal, a dead session and ready media in that order, then sleeps and reads the
 * session anew. Every other way out is a throw.
 */
import { throwIfAborted, type abortableSleep } from './upload-abort'
import { readMediaState, readUploadSession, type UploadClient } from './upload-session-calls'
import type { UploadSessionRecord } from './upload-session-decode'

export interface Verification {
  client: UploadClient
  sleep: typeof abortableSleep
  maxPollAttempts: number
  pollIntervalMs: number
}

/** These sessions take no more bytes, and nothing comes of them. */
export const isDeadSession = ({ state }: UploadSessionRecord): boolean =>
  ['expired', 'aborted', 'failed'].includes(state)

/** Waits until the server has looked at the stored file, and gives its media id. */
export async function verifyUploadedMedia(
  { client, sleep, maxPollAttempts, pollIntervalMs }: Verification,
  sessionId: string,
  session: UploadSessionRecord,
  signal?: AbortSignal,
): Promise<string> {
  let latest = session
  for (let poll = 1; ; poll += 1) {
    throwIfAborted(signal)
    if (isDeadSession(latest)) throw new Error(latest.failureReason ?? `upload_session_${latest.state}`)
    if (latest.mediaId && (await isMediaReady(client, latest.mediaId, signal))) return latest.mediaId
    // Attempts count looks, not sleeps: 3 gives up to three looks with two sleeps between, and
    // even 0 gives one.
    if (poll >= maxPollAttempts) throw new Error('media_verification_timeout')
    await sleep(pollIntervalMs, signal)
    // A read without a result keeps the session known so far.
    latest = (await readUploadSession(client, sessionId, signal)) ?? latest
  }
}

async function isMediaReady(client: UploadClient, mediaId: string, signal?: AbortSignal): Promise<boolean> {
  const state = await readMediaState(client, mediaId, signal)
  if (state === 'failed') throw new Error('media_verification_failed')
  return state === 'ready'
}
