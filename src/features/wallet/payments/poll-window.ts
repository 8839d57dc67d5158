import { ageMs } from '@/platform/clock'

export const PAYMENT_OBSERVE_WINDOW_MS = 60_000
const FIRST_MS = 2000
const LONGEST_MS = 10_000

/** 2, 4, 8 and then always 10 s. */
export const paymentPollDelay = (poll: number): number => Math.min(FIRST_MS * 2 ** poll, LONGEST_MS)

/** Asks after an order that may still change by itself, less and less often, for a minute. Then `gaveUp` is told. */
export function createPollWindow(ask: () => Promise<boolean>, gaveUp?: () => void) {
  let timer: ReturnType<typeof setTimeout> | undefined
  let run = {}

  function stop(): void {
    run = {}
    clearTimeout(timer)
  }

  return {
    stop,
    /** `ask` tells whether it is worth another question. Begins a new minute. */
    start(): void {
      stop()
      const own = run
      const startedAtMs = Date.now()
      const plan = (poll: number): void => {
        const delay = paymentPollDelay(poll)
        if (ageMs(startedAtMs) + delay >= PAYMENT_OBSERVE_WINDOW_MS) return gaveUp?.()
        timer = setTimeout(async () => {
          const isOpen = await ask()
          if (own === run && isOpen) plan(poll + 1)
        }, delay)
      }
      plan(0)
    },
  }
}
