import { pause } from '@/lib/pause'
import { ageMs, serverNowMs } from '@/platform/clock'
import type { ApiClientError } from './api-client-error'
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
  const refusals = new Map<string, { failure: ApiClientError; atMs: number; pauseMs: number }>()
  session.subscribe(() => refusals.clear())
  return {
    /** `usualMs` counts where the server doesn't say for how long. */
    note(path: string, failure: ApiClientError, usualMs = 0): void {
      const pauseMs = Math.min(askedPauseMs(failure) || usualMs, LONGEST_MS)
      if (pauseMs > 0) refusals.set(path, { failure, pauseMs, atMs: Date.now() })
    },
    /** The refusal that still holds. */
    recall(path: string): ApiClientError | undefined {
      const { failure, atMs = 0, pauseMs = 0 } = refusals.get(path) ?? {}
      return ageMs(atMs) < pauseMs ? failure : undefined
    },
  }
}

/** `Retry-After` tells seconds, or a time. */
function askedPauseMs({ responseHeaders }: ApiClientError): number {
  const told = responseHeaders?.get('Retry-After') ?? ''
  return Math.max(0, Number(told) * 1000 || Date.parse(told) - serverNowMs() || 0)
}

/** Only after a moment: what asks again at once would never end. */
export const refuseAgain =
  (failure: ApiClientError): RequestFetcher =>
  async () => {
    await pause(REPEAT_MS)
    throw failure
  }
