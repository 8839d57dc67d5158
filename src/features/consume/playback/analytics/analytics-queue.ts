/*
 * Collects snapshots and hands them to send in batches, with a single timer and a single request
 * at a time. enqueue starts the timer, flush takes a batch and sends it, settle decides for each
 * sent session whether it stays, and flush then starts the next timer. All steps share one map,
 * whose insertion order is the sending order.
 */
import type { AnalyticsSnapshot } from './analytics-snapshot'
import { sendAnalyticsSnapshots, type UploadOutcome } from './send-analytics-snapshots'
import type { AnalyticsActor } from './visitor-id'

const MAX_SESSIONS = 80
const MAX_BATCH = 20
const FLUSH_DELAY_MS = 250
/**
 * Indexed by the retries already made; a fourth failure finds no delay, so settle drops the
 * snapshot unless a newer one has come.
 */
const RETRY_DELAYS_MS = [2000, 8000, 30_000]

interface QueuedSession {
  readonly actor: AnalyticsActor
  readonly snapshot: AnalyticsSnapshot
  readonly retries: number
}

/** Holds the latest snapshot of each session and uploads them in small batches, one after another. */
export function createAnalyticsQueue(
  send: (snapshots: readonly AnalyticsSnapshot[], authenticated: boolean) => Promise<UploadOutcome>,
) {
  const queued = new Map<string, QueuedSession>()
  let isScheduled = false
  let isSending = false

  function schedule(delayMs: number): void {
    // While a timer runs or a request is out this does nothing, so a new snapshot can't cut a
    // retry delay short; flush schedules again once send has answered.
    if (isScheduled || isSending || queued.size === 0) return
    isScheduled = true
    setTimeout(() => void flush(), delayMs)
  }

  async function flush(): Promise<void> {
    isScheduled = false
    const batch = takeBatch()
    if (!batch[0]) return
    isSending = true
    const snapshots = batch.map(({ snapshot }) => snapshot)
    const outcome = await send(snapshots, batch[0].actor.authenticated).catch(() => 'retry' as const)
    isSending = false
    // One timer serves the whole queue, so the longest wait wins: 0 and 2000 give 2000, only zeros
    // give 250.
    schedule(Math.max(FLUSH_DELAY_MS, ...batch.map((sent) => settle(sent, outcome))))
  }

  /** The first ones that can travel together: a request is made either in a user's name or in nobody's. */
  function takeBatch(): QueuedSession[] {
    for (const [id, { actor }] of queued) if (!actor.isCurrent()) queued.delete(id)
    const sessions = [...queued.values()]
    const isSignedIn = sessions[0]?.actor.authenticated
    return sessions.filter(({ actor }) => actor.authenticated === isSignedIn).slice(0, MAX_BATCH)
  }

  /** Gives how long to wait before the next upload because of this one. */
  function settle(sent: QueuedSession, outcome: UploadOutcome): number {
    const id = sent.snapshot.session_id
    const session = queued.get(id)
    if (!session) return 0
    const delayMs = RETRY_DELAYS_MS[session.retries]
    const isCurrent = session.actor.isCurrent()
    if (outcome === 'retry' && isCurrent && delayMs !== undefined) {
      queued.set(id, { ...session, retries: session.retries + 1 })
      return delayMs
    }
    // A snapshot enqueued during the upload is another object and must stay queued, even after a
    // discard.
    const isNewer = session.snapshot !== sent.snapshot
    if (!isNewer || !isCurrent) queued.delete(id)
    return 0
  }

  return {
    enqueue(actor: AnalyticsActor, snapshot: AnalyticsSnapshot): void {
      const session = queued.get(snapshot.session_id)
      if (!actor.isCurrent() || (session && snapshot.sequence <= session.snapshot.sequence)) return
      // Setting a known id keeps its place in the map, and its retries carry over.
      queued.set(snapshot.session_id, { actor, snapshot, retries: session?.retries ?? 0 })
      const [oldest] = queued.keys()
      if (queued.size > MAX_SESSIONS && oldest !== undefined) queued.delete(oldest)
      schedule(FLUSH_DELAY_MS)
    },
  }
}

export type AnalyticsQueue = ReturnType<typeof createAnalyticsQueue>

/** The feed and the player share it. */
export const analyticsQueue = createAnalyticsQueue(sendAnalyticsSnapshots)
