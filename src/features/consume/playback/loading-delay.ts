import { systemTimers, type PlaybackTimers, type TimerHandle } from './playback-timers'

const LOADING_DELAY_MS = 1000

export interface LoadingDelay {
  /** True once the waiting has lasted a second. */
  readonly isShown: boolean
  update(isWaiting: boolean): void
  stop(): void
}

/** Short waits show nothing: a sign that only flashes makes a player look slow. */
export function createLoadingDelay(onShown: () => void, timers: PlaybackTimers = systemTimers): LoadingDelay {
  let isShown = false
  let timer: TimerHandle | undefined

  function stop(): void {
    if (timer !== undefined) timers.cancelScheduled(timer)
    timer = undefined
    isShown = false
  }

  function update(isWaiting: boolean): void {
    if (!isWaiting) return stop()
    if (isShown || timer !== undefined) return
    timer = timers.schedule(() => {
      timer = undefined
      isShown = true
      onShown()
    }, LOADING_DELAY_MS)
  }

  return {
    get isShown() {
      return isShown
    },
    update,
    stop,
  }
}
