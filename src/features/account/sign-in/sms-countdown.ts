import { onScopeDispose, ref } from 'vue'
import { beginWait } from '../begin-wait'

const DEFAULT_SECONDS = 60

/** Counts down to the moment when another code may be asked for. Ends with the page. */
export function useSmsCountdown(defaultSeconds = DEFAULT_SECONDS) {
  const countdown = ref(0)
  let timer: ReturnType<typeof setInterval> | undefined
  let readWait = (): number => 0

  function clearTimer(): void {
    clearInterval(timer)
  }

  function syncCountdown(seconds: number): void {
    clearTimer()
    countdown.value = Math.max(0, seconds)
    readWait = beginWait(countdown.value)
    if (countdown.value > 0) timer = setInterval(tick, 1000)
  }

  /** Timers stand still while the user looks for the message in another app, so the clock has a say too. */
  function tick(): void {
    countdown.value = Math.max(0, Math.min(countdown.value - 1, readWait()))
    if (countdown.value === 0) clearTimer()
  }

  /** False while one is running. */
  function startCountdown(seconds = defaultSeconds): boolean {
    if (countdown.value > 0) return false
    syncCountdown(seconds)
    return true
  }

  onScopeDispose(clearTimer)
  return { countdown, startCountdown, syncCountdown, clearTimer }
}
