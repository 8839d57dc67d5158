import { whenIdle } from '@/platform/idle'

const SETTLED_MS = 750

/** Runs what it is given once in its life: when the screen has been still for a moment, and the phone is idle. */
export function createSettledMoment() {
  let callOff: (() => void) | undefined
  return {
    wait(run: () => void): void {
      callOff?.()
      const timer = setTimeout(() => (callOff = whenIdle(run)), SETTLED_MS)
      callOff = () => clearTimeout(timer)
    },
    callOff: (): void => callOff?.(),
  }
}
