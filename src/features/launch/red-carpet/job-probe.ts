import type { GenerationCore } from './generation-core'
import type { RedCarpetGenerationOptions } from './generation-state'
import type { JobPolling } from './job-polling'
import type { RedCarpetJob } from './red-carpet-records'

export const ANOTHER_JOB = '当前已有红毯生成任务，请稍后再试'
export const NOT_PROBED = '暂时无法核对生成状态，请再次点击「踏上红毯」重试'

/** Finds the job that somebody left behind, in an earlier visit or on another phone. */
export function createJobProbe(
  { api, picker, adoptCurrentJob = true }: RedCarpetGenerationOptions,
  core: GenerationCore,
  polling: JobPolling,
) {
  let pending: Promise<void> | undefined
  let finding: 'free' | 'unverified' | 'blocked' = 'free'
  const putAside = new Set<string>()

  const holdsNothing = (): boolean => core.state().requestKey === null && core.state().job === null

  async function ask(isWanted: () => boolean): Promise<void> {
    const result = await api.current()
    if (!isWanted() || !holdsNothing()) return
    if (!result.ok) {
      finding = 'unverified'
      return
    }
    const job = result.data && !putAside.has(result.data.jobId) ? result.data : null
    if (job) take(job)
    else {
      finding = 'free'
      if ([ANOTHER_JOB, NOT_PROBED].includes(core.state().message)) core.change({ message: '' })
    }
  }

  function take(job: RedCarpetJob): void {
    const { photo, phase } = core.state()
    // A photo that somebody has chosen, or is about to, is worth more than an old job.
    if (!adoptCurrentJob || photo || phase === 'picking') {
      finding = 'blocked'
      core.change({ message: ANOTHER_JOB })
      return
    }
    finding = 'free'
    core.beginAction()
    polling.stop()
    picker.cancel()
    core.change({ consent: false })
    core.showJob(job)
    polling.schedule()
  }

  return {
    /** Two that ask at the same time share one answer. */
    run(): Promise<void> {
      if (!core.hasOwner() || !holdsNothing()) return Promise.resolve()
      if (pending) return pending
      const own: Promise<void> = ask(() => core.isCurrent() && pending === own).finally(() => {
        if (pending === own) pending = undefined
      })
      pending = own
      return own
    },
    /** `unverified`: nobody knows. `blocked`: there was one that can't be taken over. */
    finding: () => finding,
    needsAnswer: (): boolean => pending !== undefined || finding !== 'free',
    putAside: (job: RedCarpetJob): void => void putAside.add(job.jobId),
    forget(): void {
      pending = undefined
      finding = 'free'
    },
  }
}
