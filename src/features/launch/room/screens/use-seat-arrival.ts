/*
 * Runs the two steps of an arrival, the reveal and its end, on one scheduler that can be paused. A
 * watcher follows seat, code and pause, and starts the steps only for a new seat.
 */
import { onScopeDispose, ref, watch } from 'vue'
import { createPausableScheduler } from '@/lib/pausable-scheduler'
import type { SelfSeat } from './stage/seat-map'

const REVEAL_MS = 1000
const ARRIVAL_MS = 2600

/** Somebody takes their seat: it is looked for, lit up and announced. That waits while the page is hidden. */
export function useSeatArrival(seat: () => SelfSeat | null, seatCode: () => string, isPaused: () => boolean) {
  const isArriving = ref(false)
  const isRevealed = ref(false)
  const scheduler = createPausableScheduler()
  // Zone and code of the seat shown last. Without it each pause would start the arrival anew.
  let shownKey = ''

  function arriveAt(key: string): void {
    if (key === shownKey) return
    shownKey = key
    scheduler.clear()
    isRevealed.value = false
    isArriving.value = key !== ''
    // Without a seat both flags are off and nothing is scheduled.
    if (!key) return
    scheduler.schedule(() => (isRevealed.value = true), REVEAL_MS)
    scheduler.schedule(() => (isArriving.value = false), ARRIVAL_MS)
  }

  watch(
    () => [seat(), seatCode(), isPaused()] as const,
    ([own, code, paused]) => {
      // Set first, so that a seat found during a pause waits too.
      scheduler.setPaused(paused)
      arriveAt(own ? `${own.zone}:${code}` : '')
    },
    { immediate: true },
  )
  onScopeDispose(scheduler.dispose)
  return { isArriving, isRevealed }
}
