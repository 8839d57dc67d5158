import { cancelUpload } from './cancel-upload'
import { createRestoring } from './restore-uploads'
import type { PromoUploadPhase, PromoUploadSnapshot } from './upload-record'
import { createUploadRuns } from './upload-run'
import {
  createUploadTasks,
  isUploadActive,
  isBeingCancelled,
  type PromoUploadDependencies,
  type PromoUploadInput,
  type PromoUploadTask,
} from './upload-tasks'

const LASTING: readonly PromoUploadPhase[] = ['completed', 'cancelled']
/** An upload that is just being taken up again still shows where it was left. */
const RESUMING: readonly PromoUploadPhase[] = ['idle', 'paused', 'failed']
const copyOf = ({ snapshot }: PromoUploadTask): PromoUploadSnapshot => ({ ...snapshot })

export type PromoUploadManager = ReturnType<typeof createPromoUploadManager>

/** Uploads final cuts in parts, through pauses, restarts and lost connections. */
export function createPromoUploadManager(dependencies: PromoUploadDependencies) {
  const { native, recordStore } = dependencies
  const tasks = createUploadTasks(dependencies)
  const runs = createUploadRuns(dependencies, tasks)
  const restoring = createRestoring(dependencies, tasks, runs)

  async function findTask(taskId: string): Promise<PromoUploadTask> {
    const ownerId = await tasks.resolveOwner()
    const known = tasks.tasks.get(taskId)
    if (known) return known
    const record = (await recordStore.loadForOwner(ownerId)).find((one) => one.taskId === taskId)
    if (!record) throw new Error('promo_upload_task_not_found')
    return tasks.recreate(record)
  }

  async function pauseTask(task: PromoUploadTask): Promise<PromoUploadSnapshot> {
    if (isBeingCancelled(task)) return copyOf(task)
    task.pauseRequested = true
    if (isUploadActive(task) && tasks.runs.has(task.taskId)) {
      // The run notices by itself, at once when what is under way breaks off.
      if (task.snapshot.phase !== 'ready_to_upload') {
        await native.cancelNativeMediaTask(task.taskId).catch(() => undefined)
      }
    } else if (!LASTING.includes(task.snapshot.phase)) {
      tasks.setPhase(task, 'paused')
      await runs.note(task, 'paused')
    }
    return copyOf(task)
  }

  return {
    /** Fulfilled when the upload has ended or was paused, rejected when it has failed. */
    async start(input: PromoUploadInput): Promise<PromoUploadSnapshot> {
      if (!input.taskId.trim()) throw new Error('promo_upload_task_id_invalid')
      if (!input.novelVersionId.trim()) throw new Error('promo_upload_novel_version_invalid')
      if (!input.sourceUri.trim()) throw new Error('promo_upload_source_invalid')
      await tasks.resolveOwner()
      if (tasks.runs.has(input.taskId)) throw new Error('promo_upload_task_active')
      return runs.start(tasks.create(input))
    },

    async pause(taskId: string): Promise<PromoUploadSnapshot> {
      const task = tasks.tasks.get(taskId)
      if (!task) throw new Error('promo_upload_task_not_found')
      return pauseTask(task)
    },

    /** When the app leaves the screen. */
    async pauseActive(): Promise<PromoUploadSnapshot[]> {
      const paused: PromoUploadSnapshot[] = []
      for (const task of [...tasks.tasks.values()].filter(tasks.isOwned)) {
        const run = tasks.runs.get(task.taskId)
        if (isUploadActive(task)) {
          await pauseTask(task)
          await run?.catch(() => undefined)
          paused.push(copyOf(task))
        } else if (run && RESUMING.includes(task.snapshot.phase)) {
          paused.push(await pauseTask(task))
        }
      }
      return paused
    },

    async resume(taskId: string): Promise<PromoUploadSnapshot> {
      const known = tasks.tasks.get(taskId)
      // From here on a pause is meant for the run that begins below. One that still ends takes its own pause along.
      if (known && !tasks.runs.has(taskId)) known.pauseRequested = false
      const task = await findTask(taskId)
      if (tasks.runs.has(taskId)) throw new Error('promo_upload_task_active')
      if (task.cancelRequested || task.record?.state === 'cancel_pending')
        throw new Error('promo_upload_cancel_pending')
      return runs.resume(task)
    },

    /** Takes everything away that the upload has left anywhere. What can't be taken away now is tried again next time. */
    async confirmCancel(taskId: string): Promise<PromoUploadSnapshot> {
      const task = tasks.tasks.get(taskId) ?? (await findTask(taskId))
      return cancelUpload(task, dependencies, tasks, runs)
    },

    restoreForCurrentOwner: restoring.restore,

    /** Keeps a finished file while it is played. */
    acquirePreviewLease(taskId: string): void {
      const task = tasks.tasks.get(taskId)
      if (task) task.previewLeases += 1
    },
    async releasePreviewLease(taskId: string): Promise<void> {
      const task = tasks.tasks.get(taskId)
      if (!task || task.previewLeases === 0) return
      task.previewLeases -= 1
      if (task.previewLeases === 0 && task.snapshot.phase === 'completed') await runs.cleanUp(task)
    },

    subscribe: tasks.subscribe,
    getSnapshot(taskId: string): PromoUploadSnapshot | null {
      const task = tasks.tasks.get(taskId)
      return task ? copyOf(task) : null
    },
  }
}
