/*
 * Runs a chain of polls in which each answer sets the timer for the next, so two requests of one
 * chain never overlap.
 */
import type { EventPage, LiveEventListener } from './event-decode'
import type { EventCursor } from './live-session'

/** Asks for new events again and again, and at once while there are more. The first failure ends it. */
export function startEventPolling(
  pollEvents: (cursor: EventCursor) => Promise<EventPage>,
  start: EventCursor,
  { onEvents, onDisconnect }: LiveEventListener,
  intervalMs: number,
): () => void {
  let { afterSequence } = start
  let isStopped = false
  let timer: ReturnType<typeof setTimeout> | undefined

  async function poll(): Promise<void> {
    try {
      const { events, lastSequence, isFull } = await pollEvents({ ...start, afterSequence })
      if (isStopped) return
      // A full page that brings the cursor no further waits for the interval, since asking at once
      // would loop.
      const hasMore = isFull && lastSequence > afterSequence
      afterSequence = Math.max(afterSequence, lastSequence)
      if (events.length > 0) onEvents(events)
      // Checked again because `onEvents` may have stopped the polling itself.
      if (!isStopped) timer = setTimeout(poll, hasMore ? 0 : intervalMs)
    } catch {
      if (!isStopped) onDisconnect()
    }
  }

  void poll()
  return () => {
    isStopped = true
    clearTimeout(timer)
  }
}
