import { getConsumerApiClient } from '@/api/consumer-auth'
import { captureConsumerScope } from '@/api/service-runtime'
import { isObjectRecord } from '@/lib/object-record'
import { withQuery } from '@/lib/query'
import { randomBase36 } from '@/platform/random'

/** Enough of one part of a release was watched or read to count for the work. */
export interface QualificationPayload {
  readonly eventId: string
  readonly sessionId: string
  readonly releaseId: string
  readonly componentId: string
  readonly observedMs: number
}

type QualifiedListener = (releaseId: string) => void

/** Pages that show the counts of a work hear here that one has grown. */
export const novelViewQualifiedListeners = new Set<QualifiedListener>()
export const dramaPlayQualifiedListeners = new Set<QualifiedListener>()

const LISTENERS = new Map<unknown, ReadonlySet<QualifiedListener>>([
  ['novel_view', novelViewQualifiedListeners],
  ['drama_play', dramaPlayQualifiedListeners],
])

/** True once the server has counted it. Never fails. */
export async function submitConsumptionQualification(
  payload: QualificationPayload,
  shareToken?: string | null,
): Promise<boolean> {
  const { eventId, sessionId, releaseId, componentId, observedMs } = payload
  const body = JSON.stringify({
    event_id: eventId,
    session_id: sessionId,
    release_id: releaseId,
    component_id: componentId,
    observed_ms: Math.max(0, Math.round(observedMs)),
  })
  try {
    const scope = captureConsumerScope()
    const path = withQuery('/api/v1/consumption/qualify', { t: shareToken })
    const { data } = await getConsumerApiClient().request(path, { method: 'POST', body })
    if (!isObjectRecord(data) || data.qualified !== true) return false
    if (captureConsumerScope() === scope) tell(LISTENERS.get(data.metricKind), releaseId)
    return true
  } catch {
    return false
  }
}

function tell(listeners: ReadonlySet<QualifiedListener> | undefined, releaseId: string): void {
  for (const listener of Array.from(listeners ?? [])) {
    try {
      listener(releaseId)
    } catch {
      // The other pages still have to hear of it.
    }
  }
}

export interface QualificationTrackerOptions {
  releaseId: string
  /** The episode or the chapter. */
  componentId: string
  thresholdMs: number
  eventId?: string
  sessionId?: string
  submit: (payload: QualificationPayload) => Promise<boolean>
}

export type QualificationTracker = ReturnType<typeof createQualificationTracker>

/**
 * Reports one part of a release once it was watched or read for long enough, and again until the server has taken it. Each
 * try carries the same ids and time, so it counts once.
 */
export function createQualificationTracker(options: QualificationTrackerOptions) {
  const { submit } = options
  const releaseId = options.releaseId.trim()
  const componentId = options.componentId.trim()
  const eventId = options.eventId?.trim() || createId('qc-event')
  const sessionId = options.sessionId?.trim() || createId('qc-session')
  const thresholdMs = Math.max(1, Math.round(options.thresholdMs))
  let state: 'watching' | 'submitting' | 'done' = 'watching'
  let isDisposed = false
  let payload: QualificationPayload | undefined

  async function isTaken(event: QualificationPayload): Promise<boolean> {
    try {
      return await submit(event)
    } catch {
      return false
    }
  }

  return {
    eventId,
    sessionId,
    releaseId,
    componentId,
    /** Takes the whole time that was spent so far. */
    async observe(observedMs: number): Promise<void> {
      if (isDisposed || state !== 'watching' || !releaseId || !componentId) return
      if (!Number.isFinite(observedMs) || observedMs < thresholdMs) return
      payload ??= { eventId, sessionId, releaseId, componentId, observedMs }
      state = 'submitting'
      state = (await isTaken(payload)) ? 'done' : 'watching'
    },
    dispose(): void {
      isDisposed = true
    },
  }
}

const createId = (prefix: string): string => `${prefix}-${Date.now().toString(36)}-${randomBase36(10)}`
