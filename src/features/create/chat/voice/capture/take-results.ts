import type { VoiceFailure, VoiceResult } from './voice-capture-types'

const OK: VoiceResult = { ok: true }

/** Tells how a take has ended: to the caller that stopped it, and to the page, each once. */
export function createTakeResults(tellPage: ((result: VoiceResult) => void) | undefined) {
  let isTold = false
  let kept: VoiceFailure | undefined
  let stopping: { result: Promise<VoiceResult>; resolve(result: VoiceResult): void } | undefined

  function tell(result: VoiceResult): void {
    if (isTold) return
    isTold = true
    tellPage?.(result)
  }

  return {
    startOver(): void {
      isTold = false
      kept = undefined
    },
    /** Waits for the end of a take. Several callers get the same result. */
    await(): Promise<VoiceResult> {
      if (stopping) return stopping.result
      let resolve: (result: VoiceResult) => void = () => undefined
      const result = new Promise<VoiceResult>((settle) => (resolve = settle))
      stopping = { result, resolve }
      return result
    },
    awaited: (): Promise<VoiceResult> | undefined => stopping?.result,
    /** With nobody waiting, a failure is kept for `takeFailure`. */
    settle(result: VoiceResult, concernsPage: boolean): void {
      const waiting = stopping
      stopping = undefined
      if (waiting || concernsPage) tell(result)
      if (waiting) waiting.resolve(result)
      else if (!result.ok) kept = result
    },
    forgetFailure: (): void => void (kept = undefined),
    /** The failure that nobody has waited for. It is given once. */
    takeFailure(): VoiceFailure | undefined {
      const failure = kept
      kept = undefined
      return failure
    },
    tell,
    OK,
  }
}
