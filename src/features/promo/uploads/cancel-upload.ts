/*
 * Ends an upload by taking away what it left behind, in a fixed order: native work, run, server
 * session, promo asset, staged file and last the task itself. The task is marked before anything
 * is awaited, and each step waits for the one before it. A step that throws ends the sequence with
 * the phase at `cancel_pending`. What the server says is already gone counts as done, so a later
 * call can go through the steps from the top.
 */
import { isRefusal } from '@/api/api-client-error'
import { isGone, promoUploadErrorCode, PromoUploadFenceError } from './upload-errors'
import type { PromoUploadPhase, PromoUploadSnapshot } from './upload-record'
import type { UploadRuns } from './upload-run'
import { classifyUploadSessionState } from './upload-session'
import type { PromoUploadDependencies, PromoUploadTask, UploadTasks } from './upload-tasks'

const CANCELLABLE: readonly PromoUploadPhase[] = [
  'staging',
  'hashing',
  'ready_to_upload',
  'uploading',
  'paused',
  'failed',
  'cancel_pending',
] as const

const TOO_LATE = ['finalizing', 'verifying', 'completed']

/** What is gone or finished already needs no end, so that another try can get past it. */
async function abortSession(controlPlane: PromoUploadDependencies['controlPlane'], sessionId: string): Promise<void> {
  try {
    await controlPlane.abortSession(sessionId)
  } catch (error) {
    if (isGone(error)) return
    // After a refusal the session itself is asked for its state. If it can't be read either, the
    // first error stands.
    const session = isRefusal(error) ? await controlPlane.getSession(sessionId).catch(() => null) : null
    if (!session || !['terminal', 'bind'].includes(classifyUploadSessionState(session))) throw error
  }
}

export async function cancelUpload(
  task: PromoUploadTask,
  { native, controlPlane }: PromoUploadDependencies,
  tasks: UploadTasks,
  runs: UploadRuns,
): Promise<PromoUploadSnapshot> {
  const { taskId, record } = task
  // The record is looked at too, because it can be further along than the phase: with 'failed' as
  // the phase and 'verifying' in the record, cancelling is refused.
  if (!CANCELLABLE.includes(task.snapshot.phase) || (record && TOO_LATE.includes(record.state))) {
    throw new Error('promo_upload_cancel_not_allowed')
  }
  task.pauseRequested = true
  task.cancelRequested = true
  task.cancelGeneration += 1
  tasks.setPhase(task, 'cancel_pending')

  // The steps are functions so that the ids are read at their turn, after the run has ended and
  // may have filled them in.
  const steps = [
    // A phone without room for this note is no reason to keep a hundred megabytes on it.
    async () =>
      record &&
      tasks
        .save(task, { ...record, state: 'cancel_pending', updatedAt: new Date().toISOString() })
        .catch(() => undefined),
    async () => native.cancelNativeMediaTask(taskId).catch(() => undefined),
    // The run keeps what the server still gives it, and only then does it stop.
    async () => tasks.runs.get(taskId)?.catch(() => undefined),
    async () => task.uploadSessionId && abortSession(controlPlane, task.uploadSessionId),
    async () =>
      task.assetId &&
      controlPlane.discardPromo(task.assetId).catch((error: unknown) => {
        if (!isGone(error)) throw error
      }),
    async () => {
      const stagedFileId = task.prepared?.stagedFileId ?? task.record?.stagedFileId
      if (stagedFileId) await runs.deleteStaged(stagedFileId)
    },
    () => tasks.forget(task),
  ]
  try {
    for (const step of steps) {
      // The account can change while a step is awaited, so ownership is asked again before the
      // next one touches anything.
      if (!tasks.isOwned(task)) throw new PromoUploadFenceError('promo_upload_owner_changed')
      await step()
    }
    if (!tasks.isOwned(task)) throw new PromoUploadFenceError('promo_upload_owner_changed')
    tasks.setPhase(task, 'cancelled')
  } catch (error) {
    // From here the caller gets a snapshot with an error code, not a rejection.
    tasks.publish(task, { phase: 'cancel_pending', errorCode: promoUploadErrorCode(error) })
  }
  return { ...task.snapshot }
}
