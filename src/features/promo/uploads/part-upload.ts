/*
 * Sends single parts of a prepared film, each under a permission from the control plane. The
 * caller owns the map of permissions; missing ones are fetched into it, and one that is refused is
 * replaced there. Each attempt goes from permission to native upload to a look at the answer, and
 * a failure is then sorted into stop, renew, wait or give up. The run is checked again after the
 * waits, so that an answer which comes too late isn't used.
 */
import { failureFacts } from '@/api/api-client-error'
import type { UploadedRange } from './media-port/media-port'
import { sessionIdOf } from './session-steps'
import {
  isBeingCancelled,
  stopWhenPaused,
  type PromoUploadDependencies,
  type UploadRun,
  type UploadTasks,
} from './upload-tasks'
import { isRetryableRangeError, PromoUploadFenceError } from './upload-errors'
import { percentOf, type PlannedPart } from './upload-record'
import type { UploadPartGrant } from './upload-session'

const TIMEOUT_MS = 120_000
const RETRY_AFTER_MS = [1000, 2000, 4000]

/** Permissions to send parts, by their numbers. */
export type PartGrants = Map<number, UploadPartGrant>

export function createPartUpload({ native, controlPlane, sleep }: PromoUploadDependencies, tasks: UploadTasks) {
  async function renew({ task, check }: UploadRun, grants: PartGrants, numbers: readonly number[]): Promise<void> {
    const renewed = await controlPlane.renewParts(sessionIdOf(task), numbers)
    // Checked before the map is touched, so a run that has ended adds no permissions to it.
    check()
    for (const grant of renewed) grants.set(grant.partNumber, grant)
    const known = new Set(renewed.map(({ partNumber }) => partNumber))
    if (numbers.some((number) => !known.has(number))) throw new Error('promo_upload_grant_missing')
  }

  async function ensureGrants(run: UploadRun, grants: PartGrants, parts: readonly PlannedPart[]): Promise<void> {
    // Asks for all missing numbers in one call. When none are missing, the control plane isn't
    // called.
    const missing = parts.map(({ partNumber }) => partNumber).filter((number) => !grants.has(number))
    if (missing.length > 0) await renew(run, grants, missing)
    run.check()
  }

  async function send(run: UploadRun, part: PlannedPart, grant: UploadPartGrant): Promise<UploadedRange> {
    const { task } = run
    const { offsetBytes, lengthBytes } = part
    // Taken once before sending, as the base to which this part's own progress is added.
    const before = tasks.confirmedSize(task)
    const range = await native.uploadPreparedRange({
      taskId: task.taskId,
      stagedFileId: task.prepared?.stagedFileId ?? '',
      offsetBytes,
      lengthBytes,
      uploadUrl: grant.uploadUrl,
      headers: grant.headers,
      timeoutMs: TIMEOUT_MS,
      onProgress({ completedBytes }) {
        // A phone may still tell of it when the upload has been paused or cancelled.
        if (task.snapshot.phase !== 'uploading' || !tasks.isOwned(task)) return
        const totalBytes = task.prepared?.sizeBytes ?? task.snapshot.totalBytes
        const sent = Math.min(lengthBytes, Math.max(0, completedBytes))
        // Progress stays within the part and the file and never goes back, even when a retry
        // starts from zero. With 16 of 20 bytes confirmed and a part of 4, a report of 6 counts as
        // 4 and gives 20; a later report of 1 would give 17, but 20 stays.
        const completed = Math.max(task.snapshot.completedBytes, Math.min(totalBytes, before + sent))
        const progressPercent = percentOf(completed, totalBytes)
        tasks.publish(task, { completedBytes: completed, progressPercent, totalBytes })
      },
    })
    run.check()
    if (!range.etag.trim()) throw new Error('native_media_etag_missing')
    if (range.bytesSent !== lengthBytes) throw new Error('native_media_upload_byte_count_invalid')
    return range
  }

  /** Sends one part. A refused permission is renewed once, and a connection that breaks gets three more tries. */
  async function upload(run: UploadRun, part: PlannedPart, grants: PartGrants): Promise<UploadedRange> {
    let hasRenewed = false
    let retries = 0
    for (;;) {
      await ensureGrants(run, grants, [part])
      stopWhenPaused(run.task)
      const grant = grants.get(part.partNumber)
      if (!grant) throw new Error('promo_upload_grant_missing')
      try {
        return await send(run, part, grant)
      } catch (error) {
        if (error instanceof PromoUploadFenceError) throw error
        // A cancel can make the native upload fail with an error of its own. It becomes a fence
        // error here, so that it doesn't count as a failure or lead to a retry.
        if (isBeingCancelled(run.task)) throw new PromoUploadFenceError('promo_upload_cancelled')
        stopWhenPaused(run.task)
        // A renewal uses up none of the timed retries. A second 403 falls through to the test
        // below, which retries a status only from 500 up, and is thrown.
        if (failureFacts(error).status === 403 && !hasRenewed) {
          hasRenewed = true
          await renew(run, grants, [part.partNumber])
          continue
        }
        // The pauses are 1, 2 and 4 seconds. After the third the list has no entry left, and the
        // next error is thrown.
        const pauseMs = RETRY_AFTER_MS[retries]
        if (pauseMs === undefined || !isRetryableRangeError(error)) throw error
        await sleep(pauseMs)
        run.check()
        retries += 1
      }
    }
  }

  return { ensureGrants, upload }
}
