import { onScopeDispose, watch } from 'vue'
import { createLookSkips } from '@/lib/waiting-pause'

interface PollingOptions {
  pauseMs: number
  isNeeded(): boolean
  read(): Promise<unknown>
  /** Whether the last read has failed, also one that somebody else has begun. Then it is done less often. */
  hasFailed?(): boolean
}

/** Reads again and again while something is under way. A read that takes longer than the pause is waited for. */
export function usePolling({ pauseMs, isNeeded, read, hasFailed = () => false }: PollingOptions): void {
  let timer: ReturnType<typeof setInterval> | undefined
  let skips = createLookSkips(pauseMs)
  let isReading = false

  async function tick(): Promise<void> {
    if (isReading || (hasFailed() && !skips.mayLook())) return
    isReading = true
    await read().finally(() => (isReading = false))
    skips.note(!hasFailed())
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
