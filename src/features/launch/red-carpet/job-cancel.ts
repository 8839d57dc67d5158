import type { GenerationCore } from './generation-core'
import { isPhotoUnderWay, type RedCarpetGenerationOptions, type RedCarpetGenerationState } from './generation-state'
import type { JobPolling } from './job-polling'
import type { RedCarpetResult } from './red-carpet-client'
import { isFinalJob, type RedCarpetJob } from './red-carpet-records'

/** The job of an order whose answer is still awaited, or null when it brought none. */
export type PendingOrder = Promise<RedCarpetJob | null>

const isUnknownToServer = (result: RedCarpetResult<RedCarpetJob>): boolean =>
  !result.ok && result.code === 'red_carpet_job_not_found'

/** Stops the job that is under way. Each one is told so once; after that it is only looked at. */
export function createJobCancelling(
  { api, owner }: RedCarpetGenerationOptions,
  core: GenerationCore,
  polling: JobPolling,
) {
  let pending: Promise<boolean> | undefined
  const told = new Set<string>()

  /** An end that was heard of meanwhile is as good. */
  function stayUnknown(message: string): boolean {
    if (!isPhotoUnderWay(core.state())) return true
    core.change({ phase: 'unknown', message })
    return false
  }

  /** Gives true once no job is under way. */
  async function settle(order: PendingOrder | undefined): Promise<boolean> {
    const isWanted = core.capture()
    if (!core.state().job) await order
    if (!isWanted()) return false
    const { job, requestKey } = core.state()
    if (!isPhotoUnderWay(core.state())) return true
    if (job) return cancel(job.jobId, isWanted)

    const found = await api.lookup(requestKey ?? '')
    if (!isWanted()) return false
    // What never arrived needs no cancelling.
    if (isUnknownToServer(found)) return true
    if (!found.ok) return stayUnknown('任务结果仍待确认，请查看状态，勿重复提交')
    core.showJob(found.data)
    return isFinalJob(found.data) || cancel(found.data.jobId, isWanted)
  }

  async function cancel(jobId: string, isWanted: () => boolean): Promise<boolean> {
    if (!told.has(jobId)) {
      told.add(jobId)
      const answer = await api.cancel(jobId)
      if (!isWanted()) return false
      if (answer.ok) {
        core.showJob(answer.data)
        return !isPhotoUnderWay(core.state())
      }
    }
    const seen = await api.read(jobId)
    if (!isWanted()) return false
    if (seen.ok) core.showJob(seen.data)
    return stayUnknown('取消结果待确认，请查看状态')
  }

  return {
    run(order: PendingOrder | undefined): Promise<boolean> {
      if (pending) return pending
      if (!isPhotoUnderWay(core.state())) return Promise.resolve(true)
      polling.stop()
      const own = settle(order).finally(() => {
        if (pending === own) pending = undefined
        // The last photo takes a while to stop, and then says so itself.
        polling.restartCount()
        polling.schedule()
      })
      pending = own
      return own
    },
    forget: (): void => void (pending = undefined),

    /** For somebody who has left: nobody hears of it, and nothing is done in another one's name. */
    async cancelUnseen({ job, requestKey }: RedCarpetGenerationState, order: PendingOrder | undefined): Promise<void> {
      const startOwner = owner()
      let left = job ?? (await order)
      if (!left && requestKey !== null && owner() === startOwner) {
        const found = await api.lookup(requestKey)
        left = found.ok ? found.data : null
      }
      if (!left || isFinalJob(left) || told.has(left.jobId) || owner() !== startOwner) return
      told.add(left.jobId)
      await api.cancel(left.jobId)
    },
  }
}
