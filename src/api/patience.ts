import { pause } from '@/lib/pause'
import { ageMs, serverNowMs } from '@/platform/clock'
import { failureFacts } from './api-client-error'
import type { RequestFetcher } from './request-types'
import type { SessionHolder } from './session-holder'

const LONGEST_MS = 60_000
const REPEAT_MS = 300

export type Patience = ReturnType<typeof createPatience>

/**
 * Leaves a server alone that has refused something and asked for patience. Whoever wants the same meanwhile hears the same refusal.
 * A new session begins anew.
 */
export function createPatience(session: SessionHolder) {
  const refusals = new Map<string, { failure: unknown; atMs: number; pauseMs: number }>()
  session.subscribe(() => refusals.clear())
  return {
    /** `leastMs` counts where the server doesn't say for how long. */
    note(path: string, failure: unknown, leastMs = 0): void {
      const pauseMs = Math.min(askedPauseMs(failure) || leastMs, LONGEST_MS)
      if (pauseMs > 0) refusals.set(path, { failure, pauseMs, atMs: Date.now() })
    },
    /** The refusal that still holds. */
    recall(path: string): unknown {
      const { failure, atMs = 0, pauseMs = 0 } = refusals.get(path) ?? {}
      return ageMs(atMs) < pauseMs ? failure : undefined
    },
  }
}

/** `Retry-After` tells seconds, or a time. */
function askedPauseMs(failure: unknown): number {
  const told = failureFacts(failure).responseHeaders?.get('Retry-After') ?? ''
  return Math.max(0, Number(told) * 1000 || Date.parse(told) - serverNowMs() || 0)
}

/** Only after a moment: what asks again at once would never end. */
export const refuseAgain =
  (failure: unknown): RequestFetcher =>
  async () => {
    await pause(REPEAT_MS)
    throw failure
  }
