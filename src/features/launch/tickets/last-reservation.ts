import { knowsOfChanges } from '@/api/read-after-change'
import { monotonicNowMs } from '@/platform/clock'

let last: { premiereId: string; atMs: number } | undefined

export const noteReservation = (premiereId: string): void => void (last = { premiereId, atMs: monotonicNowMs() })

/** Whether these tickets hold the one that was just reserved. False as well when something else has changed since. */
export function hasLastReservation(tickets: readonly { premiereId: string }[]): boolean {
  const isShown = tickets.some(({ premiereId }) => premiereId === last?.premiereId)
  return knowsOfChanges('/api/v1/premiere-hub', last?.atMs, isShown)
}
