import { monotonicNowMs } from '@/platform/clock'
import { changesOfMs, lagLeftMs } from './change-subjects'
import type { ReadOptions } from './request-types'

/**
 * For a read that follows a change and can tell whether it knows of it: asks at once, and takes the answer if it does. If not,
 * it asks again when every copy knows.
 */
export async function readAfterChange<Reading>(
  path: string,
  read: (options: ReadOptions) => Promise<Reading>,
  knowsOfIt: (reading: Reading) => boolean,
): Promise<Reading> {
  if (lagLeftMs(path) === 0) return read({})
  try {
    const reading = await read({ mayBeOlder: true })
    if (knowsOfIt(reading)) return reading
  } catch {
    // What is new may not be found yet.
  }
  return read({})
}

/**
 * Whether a reading knows of all that was just changed. Copies hear of one change after the other, so a reading that shows the last
 * one knows of those before it. `answeredAtMs` is when the server has answered the last one, if it has. `isShown` is missing where
 * that one has no place in the reading: this only tells something when nothing else was changed.
 */
export function knowsOfChanges(path: string, answeredAtMs = -Infinity, isShown?: boolean): boolean {
  const changes = changesOfMs(path)
  return changes.every((atMs) => atMs <= answeredAtMs) && (isShown ?? changes.length <= 1)
}

/** The server's answer to the last change of a thing, by which a reading is recognised that knows of it. */
export function createLastAnswer<Answer>(path: string) {
  let last: { answer: Answer; atMs: number } | undefined
  return {
    note: (answer: Answer): void => void (last = { answer, atMs: monotonicNowMs() }),
    /** `isShown` gives nothing where that change has no place in the reading. */
    isKnown: (isShown: (answer: Answer) => boolean | undefined): boolean =>
      knowsOfChanges(path, last?.atMs, last && isShown(last.answer)),
  }
}
