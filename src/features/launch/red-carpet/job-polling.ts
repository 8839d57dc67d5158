/*
 * Asks after a job every two seconds while it is visible and under way, and gives up after a set
 * number of timed questions. A timer leads to `poll`, whose answer goes into the core and sets the
 * next timer, so questions never overlap.
 */
import type { GenerationCore } from './generation-core'
import { isPhotoUnderWay, type RedCarpetGenerationOptions } from './generation-state'

const POLL_MS = 2000
const MAX_POLLS = 150

const phoneTimers: NonNullable<RedCarpetGenerationOptions['runtime']> = {
  setTimer: (callback, delayMs) => setTimeout(callback, delayMs),
  clearTimer: (handle) => clearTimeout(handle as ReturnType<typeof setTimeout>),
}

export type JobPolling = ReturnType<typeof createJobPolling>

/** Follows a job as long as somebody sees it, one question at a time. */
export function createJobPolling(
  { api, runtime = phoneTimers, maxPolls = MAX_POLLS }: RedCarpetGenerationOptions,
  core: GenerationCore,
) {
  let timer: unknown
  let count = 0
  // Rises with each `stop`, so an answer to a question asked before it is dropped.
  let generation = 0
  let isAsking = false
  let isWantedAgain = false

  function clear(): void {
    if (timer !== undefined) runtime.clearTimer(timer)
    timer = undefined
  }

  function schedule(): void {
    clear()
    if (!core.isVisible() || !isPhotoUnderWay(core.state())) return
    if (count >= maxPolls) {
      core.change({ pollingExhausted: true, message: '生成仍在处理中，可点击查看状态继续确认' })
      return
    }
    timer = runtime.setTimer(() => {
      // Only timed questions count; a poll called directly doesn't use up the limit.
      count += 1
      void poll()
    }, POLL_MS)
  }

  async function poll(): Promise<void> {
    if (!core.isCurrent() || !core.isVisible()) return
    // Finished photos are asked for, too: their addresses may have run out.
    if (!isPhotoUnderWay(core.state()) && core.state().phase !== 'succeeded') return
    const { job, requestKey } = core.state()
    if (isAsking) {
      // However many calls come meanwhile, one more question follows. It is asked even if the
      // first answer was dropped, as it may concern a newer order.
      isWantedAgain = true
      return
    }
    clear()
    isAsking = true
    const [isSameAction, startGeneration] = [core.capture(), generation]
    const result = await (job ? api.read(job.jobId) : api.lookup(requestKey ?? ''))
    isAsking = false
    if (isSameAction() && generation === startGeneration && core.state().requestKey === requestKey) {
      if (result.ok) core.showJob(result.data)
      else core.change({ message: result.message })
      schedule()
    }
    if (!isWantedAgain || !core.isVisible()) return
    isWantedAgain = false
    await poll()
  }

  return {
    poll,
    schedule,
    /** What was asked last counts no more. */
    stop(): void {
      generation += 1
      clear()
    },
    restartCount: (): void => void (count = 0),
  }
}
