import { onScopeDispose, watch } from 'vue'

interface PollingOptions {
  pauseMs: number
  isNeeded(): boolean
  read(): Promise<unknown>
}

/** Reads again and again while something is under way. A read that takes longer than the pause is waited for. */
export function usePolling({ pauseMs, isNeeded, read }: PollingOptions): void {
  let timer: ReturnType<typeof setInterval> | undefined
  let isReading = false

  async function tick(): Promise<void> {
    if (isReading) return
    isReading = true
    await read().finally(() => (isReading = false))
  }
  function stop(): void {
    clearInterval(timer)
    timer = undefined
  }
  watch(
    isNeeded,
    (isNow) => {
      stop()
      if (isNow) timer = setInterval(() => void tick(), pauseMs)
    },
    { immediate: true, flush: 'sync' },
  )
  onScopeDispose(stop)
}
