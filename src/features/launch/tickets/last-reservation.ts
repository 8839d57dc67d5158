import { changedAtMs } from '@/api/change-subjects'
import { monotonicNowMs } from '@/platform/clock'

let last: { premiereId: string; atMs: number } | undefined

export const noteReservation = (premiereId: string): void => void (last = { premiereId, atMs: monotonicNowMs() })

/** Whether these tickets hold the one that was just reserved. False as well when something else has changed since. */
export const hasLastReservation = (tickets: readonly { premiereId: string }[]): boolean =>
  last !== undefined &&
  last.atMs >= changedAtMs('/api/v1/premiere-hub') &&
  tickets.some(({ premiereId }) => premiereId === last?.premiereId)
