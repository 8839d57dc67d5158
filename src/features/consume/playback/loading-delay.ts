import { systemTimers, type PlaybackTimers, type TimerHandle } from './playback-timers'

const LOADING_DELAY_MS = 1000
const LONG_DELAY_MS = 9000

export interface LoadingDelay {
  /** True once the waiting has lasted a second. */
  readonly isShown: boolean
  /** True once it has lasted ten: what was asked for may never come. */
  readonly isLong: boolean
  update(isWaiting: boolean): void
  stop(): void
}

/** Short waits show nothing: a sign that only flashes makes a player look slow. */
export function createLoadingDelay(onShown: () => void, timers: PlaybackTimers = systemTimers): LoadingDelay {
  let isShown = false
  let isLong = false
  let timer: TimerHandle | undefined

  function stop(): void {
    if (timer !== undefined) timers.cancelScheduled(timer)
    timer = undefined
    isShown = false
    isLong = false
  }

  function update(isWaiting: boolean): void {
    if (!isWaiting) return stop()
    if (isShown || timer !== undefined) return
    timer = timers.schedule(() => {
      timer = undefined
      isShown = true
      timer = timers.schedule(showLong, LONG_DELAY_MS)
      onShown()
    }, LOADING_DELAY_MS)
  }

  function showLong(): void {
    timer = undefined
    isLong = true
    onShown()
  }

  return {
    get isShown() {
      return isShown
    },
    get isLong() {
      return isLong
    },
    update,
    stop,
  }
}
