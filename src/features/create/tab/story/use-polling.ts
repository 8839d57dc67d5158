import { onScopeDispose, watch } from 'vue'
import { createLookSkips } from '@/lib/waiting-pause'

interface PollingOptions {
  pauseMs: number
  isNeeded(): boolean
  /** False when it has failed. Then it is done less often. */
  read(): Promise<unknown>
}

/** Reads again and again while something is under way. A read that takes longer than the pause is waited for. */
export function usePolling({ pauseMs, isNeeded, read }: PollingOptions): void {
  let timer: ReturnType<typeof setInterval> | undefined
  let skips = createLookSkips(pauseMs)
  let isReading = false

  async function tick(): Promise<void> {
    if (isReading || !skips.mayLook()) return
    isReading = true
    const outcome = await read().finally(() => (isReading = false))
    skips.note(outcome !== false)
  }
  function stop(): void {
    clearInterval(timer)
    timer = undefined
  }
  watch(
    isNeeded,
    (isNow) => {
      stop()
      skips = createLookSkips(pauseMs)
      if (isNow) timer = setInterval(() => void tick(), pauseMs)
    },
    { immediate: true, flush: 'sync' },
  )
  onScopeDispose(stop)
}
