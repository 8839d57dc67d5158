/*
 * Turns stored records back into tasks and returns snapshots of what the owner should see. Records
 * go first: a running task is left alone, a finished upload is cleared away, and the rest are
 * shown. Then live tasks in memory are added, as they may have no record. Both groups meet in one
 * set of task objects, so a task found twice is listed once.
 */
import { promoUploadErrorCode } from './upload-errors'
import {
  snapshotOfRecord,
  type PromoUploadPhase,
  type PromoUploadRecord,
  type PromoUploadSnapshot,
} from './upload-record'
import type { UploadRuns } from './upload-run'
import { isUploadActive, type PromoUploadDependencies, type PromoUploadTask, type UploadTasks } from './upload-tasks'

const ENDED: readonly PromoUploadPhase[] = ['idle', 'completed', 'failed', 'cancelled']
const isLive = ({ snapshot }: PromoUploadTask): boolean => !ENDED.includes(snapshot.phase)

/** Brings back what was going on before a restart, as paused uploads. */
export function createRestoring(
  { recordStore }: Pick<PromoUploadDependencies, 'recordStore'>,
  tasks: UploadTasks,
  runs: UploadRuns,
) {
  let running: Promise<PromoUploadSnapshot[]> | undefined

  function show(record: PromoUploadRecord, errorCode: string | null = null): PromoUploadTask {
    const task = tasks.tasks.get(record.taskId) ?? tasks.recreate(record)
    // A task that completed in memory keeps its snapshot, because one made from the record could
    // put it back to an earlier state.
    const known = task.snapshot.phase === 'completed' ? task.snapshot : snapshotOfRecord(record)
    task.record = record
    task.cancelRequested = record.state === 'cancel_pending'
    tasks.publish(task, { ...known, errorCode })
    return task
  }

  function drop(taskId: string): void {
    const task = tasks.tasks.get(taskId)
    if (!task) return
    task.record = null
    task.previewLeases = 0
    // Somebody may still hold the task object. Without listeners and leases it has no more effect
    // on them.
    task.listeners.clear()
    tasks.tasks.delete(taskId)
  }

  /** Takes away what a finished upload has left. Gives the task when that fails, so that it is seen. */
  async function clear(record: PromoUploadRecord): Promise<PromoUploadTask | null> {
    const { taskId, ownerUserId, stagedFileId } = record
    try {
      // The file goes before the record. If deleting it fails, the record still names it, and a
      // later restore can try again.
      await runs.deleteStaged(stagedFileId)
      await recordStore.remove(taskId, ownerUserId)
    } catch (error) {
      // When the records can't be read either, this one is taken to be still there, so the failure
      // is shown and not lost.
      const records = await recordStore.loadForOwner(ownerUserId).catch(() => [record])
      if (records.some((one) => one.taskId === taskId)) {
        return show(record, promoUploadErrorCode(error, 'promo_upload_cleanup_failed'))
      }
    }
    drop(taskId)
    return null
  }

  async function restoreOne(record: PromoUploadRecord): Promise<PromoUploadTask | null> {
    const task = tasks.tasks.get(record.taskId)
    // What a running task knows is newer than its record, so nothing is written over it.
    if (task && tasks.runs.has(record.taskId) && isLive(task)) return task
    // A preview that is still open needs the staged file, so a completed upload with leases is
    // shown and not cleared.
    const isDone = record.state === 'completed' && !task?.previewLeases
    return isDone ? clear(record) : show(record)
  }

  async function restoreAll(): Promise<PromoUploadSnapshot[]> {
    const records = await recordStore.loadForOwner(await tasks.resolveOwner())
    const restored = new Set<PromoUploadTask>()
    for (const record of records) {
      const task = await restoreOne(record)
      if (task) restored.add(task)
    }
    // One that is still staging has no record yet.
    for (const task of tasks.tasks.values()) {
      if (!tasks.isOwned(task) || !isLive(task)) continue
      // It stood still while somebody else was signed in.
      if (isUploadActive(task) && !tasks.runs.has(task.taskId)) tasks.setPhase(task, 'paused')
      restored.add(task)
    }
    // Snapshots are read last, so they include the phases set above.
    return [...restored].map(({ snapshot }) => snapshot)
  }

  return {
    async restore(): Promise<PromoUploadSnapshot[]> {
      // Calls that overlap share one pass. It is forgotten when it ends, also by failing, so the
      // next call starts afresh.
      running ??= restoreAll().finally(() => (running = undefined))
      return (await running).map((snapshot) => ({ ...snapshot }))
    },
  }
}
