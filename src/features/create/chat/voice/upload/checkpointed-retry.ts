import { failureFacts } from '@/api/api-client-error'
import { settleWithin } from '@/lib/settle-within'
import { ageMs, monotonicNowMs } from '@/platform/clock'
import { VOICE_INTERRUPTED } from '../delivery/guarded-voice-client'
import { asRecord } from '../outbox/voice-readers'

/** How often a step was tried, and since when. */
export interface RetryState {
  attempts: number
  startedAt: number
}

/** Where tries are written down, so that a restart doesn't begin to count anew. */
export interface RetryCheckpoint {
  read(): Record<string, RetryState>
  write(states: Record<string, RetryState>): void
  waitUntilOnline(limitMs: number): Promise<void>
  random?(): number
}

interface RetryOptions {
  checkpoint: RetryCheckpoint
  isActive(): boolean
  /** What is left of the time for the whole upload. */
  remainingMs(): number
  sleep(durationMs: number): Promise<void>
  onRetry(): void
}

/** One try. It gets its number, from 0, and what is left of its time; asking for that fails once there is nothing left. */
export type RetriedOperation<T> = (attempt: number, timeLeftMs: () => number) => Promise<T>

export const MAX_ATTEMPTS = 3
const ATTEMPT_TIMEOUT_MS = 15_000
const STEP_TIMEOUT_MS = 60_000
export const RETRY_EXHAUSTED = 'recording_upload_retry_exhausted'

/** Tries a step a few times, and never longer than its time allows. */
export function createCheckpointedRetry(options: RetryOptions) {
  const { checkpoint, isActive, sleep } = options
  const { random = Math.random } = checkpoint

  function note(key: string, state?: RetryState): void {
    const { [key]: _earlier, ...others } = checkpoint.read()
    checkpoint.write(state ? { ...others, [key]: state } : others)
  }

  return async function retry<T>(key: string, operate: RetriedOperation<T>): Promise<T> {
    const { startedAt, attempts } = checkpoint.read()[key] ?? { attempts: 0, startedAt: Date.now() }
    const leftMs = (): number => Math.min(STEP_TIMEOUT_MS - ageMs(startedAt), options.remainingMs())
    const check = (): void => {
      if (!isActive()) throw new Error(VOICE_INTERRUPTED)
      if (leftMs() <= 0) throw new Error(RETRY_EXHAUSTED)
    }
    for (let attempt = attempts; attempt < MAX_ATTEMPTS; attempt += 1) {
      check()
      if (attempt > 0) {
        await checkpoint.waitUntilOnline(leftMs())
        check()
        options.onRetry()
      }
      note(key, { attempts: attempt + 1, startedAt })
      try {
        const result = await tryOnce(operate, attempt, Math.min(ATTEMPT_TIMEOUT_MS, leftMs()))
        note(key)
        return result
      } catch (error) {
        if (!isRetryableUploadError(error)) throw error
        const delayMs = Math.max(retryAfterMs(error), random() * 1000 * 2 ** attempt)
        if (attempt + 1 === MAX_ATTEMPTS || delayMs >= leftMs()) break
        await sleep(delayMs)
      }
    }
    throw new Error(RETRY_EXHAUSTED)
  }
}

function tryOnce<T>(operate: RetriedOperation<T>, attempt: number, limitMs: number): Promise<T> {
  const endsAt = monotonicNowMs() + limitMs
  const timeLeftMs = (): number => {
    const leftMs = endsAt - monotonicNowMs()
    if (leftMs <= 0) throw new Error('timeout')
    return leftMs
  }
  return settleWithin(operate(attempt, timeLeftMs), limitMs, () => new Error('timeout'))
}

function retryAfterMs(error: unknown): number {
  const seconds = Number(failureFacts(error).responseHeaders?.get('Retry-After'))
  return seconds > 0 ? seconds * 1000 : 0
}

const PASSING_CODES = [
  'network_error',
  'timeout',
  'part_upload_network',
  'upload_aborted',
  '上传超时，请检查网络后重试',
]

export function isRetryableUploadError(error: unknown): boolean {
  const { status, code, message } = asRecord(error) ?? {}
  if (typeof status === 'number') {
    if ([408, 425, 429].includes(status) || status >= 500) return true
    // The storage no longer takes this address; the next one may do.
    if (message === 'part_upload_rejected' && (status <= 0 || status === 403)) return true
  }
  const known = code ?? message
  return typeof known === 'string' && PASSING_CODES.includes(known)
}
