/*
 * Keeps the tries of an upload in storage, in one entry for each owner and recording, so that they
 * can be read again after a restart. `read` and `write` handle the whole record at once, and a
 * failure in either becomes one common error with its cause. `waitUntilOnline` keeps no state and
 * just looks at the network until the limit has passed.
 */
import * as v from 'valibot'
import { decode } from '@/lib/decode'
import { pause } from '@/lib/pause'
import { settleWithin } from '@/lib/settle-within'
import { monotonicNowMs } from '@/platform/clock'
import { readNetworkType } from '@/platform/network'
import { storage } from '@/platform/storage'
import { VOICE_INTERRUPTED } from '../delivery/guarded-voice-client'
import { MAX_ATTEMPTS, RETRY_EXHAUSTED, type RetryCheckpoint } from './checkpointed-retry'

const statesSchema = v.record(
  v.string(),
  v.object({
    attempts: v.pipe(v.number(), v.integer(), v.minValue(0), v.maxValue(MAX_ATTEMPTS)),
    startedAt: v.pipe(v.number(), v.finite()),
  }),
)

const keyOf = (owner: string, recordingId: string): string => `lumo.recordingUploadRetry.v1:${owner}:${recordingId}`

const LOOK_AGAIN_AFTER_MS = 1000

/** What an upload has tried, kept over a restart. */
export function createUploadRetryCheckpoint(
  owner: string,
  recordingId: string,
  isActive: () => boolean,
): RetryCheckpoint {
  const key = keyOf(owner, recordingId)
  return {
    read() {
      return orNotPersisted(() => {
        const stored = storage.get(key) ?? ''
        // No entry means that nothing has been tried yet.
        return stored === '' ? {} : decode(statesSchema, stored)
      })
    },
    write(states) {
      // Stands outside `orNotPersisted`, so that the caller sees an interruption and not a storage
      // failure.
      if (!isActive()) throw new Error(VOICE_INTERRUPTED)
      orNotPersisted(() => storage.set(key, states))
    },
    async waitUntilOnline(limitMs) {
      const endsAt = monotonicNowMs() + limitMs
      // A limit of zero or less throws without looking at the network.
      while (monotonicNowMs() < endsAt) {
        if (!isActive()) throw new Error(VOICE_INTERRUPTED)
        // A reading that fails or takes longer than a second gives `unknown`, which lets the
        // upload try; a clear `none` keeps it waiting.
        if ((await readNetworkSoon()) !== 'none') return
        await pause(Math.min(LOOK_AGAIN_AFTER_MS, endsAt - monotonicNowMs()))
      }
      throw new Error(RETRY_EXHAUSTED)
    },
  }
}

/** Somebody who taps "retry" gets the whole time again. False: it couldn't be written. */
export function clearUploadRetryCheckpoint(owner: string, recordingId: string): boolean {
  try {
    storage.remove(keyOf(owner, recordingId))
    return true
  } catch {
    return false
  }
}

const readNetworkSoon = (): Promise<string> =>
  settleWithin(readNetworkType(), LOOK_AGAIN_AFTER_MS, () => new Error('timeout')).catch(() => 'unknown')

function orNotPersisted<T>(step: () => T): T {
  try {
    return step()
  } catch (error) {
    throw new Error('voice_checkpoint_not_persisted', { cause: error })
  }
}
