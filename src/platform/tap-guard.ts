import { monotonicNowMs } from './clock'

export const DOUBLE_TAP_MS = 350

/** Call it when a layer comes. The second of two quick taps was meant for what the layer covers now, not for its edge. */
export function createTapGuard() {
  const cameAtMs = monotonicNowMs()
  let isHasty = false
  return {
    press: (): void => void (isHasty = monotonicNowMs() - cameAtMs < DOUBLE_TAP_MS),
    isMeant: (): boolean => !isHasty,
  }
}
