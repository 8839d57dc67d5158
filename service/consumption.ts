/*
 * Decides whether somebody has spent long enough on a work for it to count as a view, and records
 * the view if so.
 */
import * as v from 'valibot'
import { filledText } from '@/lib/decode'
import { requireWork } from './catalogue/works'
import { Refusal, success } from './replies'
import type { Routes } from './router'

const qualificationSchema = v.strictObject({
  event_id: filledText('event_id'),
  session_id: filledText('session_id'),
  release_id: filledText('release_id'),
  component_id: filledText('component_id'),
  observed_ms: v.pipe(v.number(), v.safeInteger(), v.minValue(0)),
})

/** What each kind of work counts, and from when on. */
const METRICS = {
  novel: { metricKind: 'novel_view', leastMs: 10_000 },
  drama: { metricKind: 'drama_play', leastMs: 3000 },
}

export const consumptionRoutes: Routes = {
  /** Each event counts once, however often it is told. Guests count too. */
  'POST /api/v1/consumption/qualify': ({ world, body }) => {
    const report = v.safeParse(qualificationSchema, body)
    if (!report.success) throw new Refusal(400, 'validation_error', report.issues[0].message)
    const { release_id: releaseId, event_id: eventId, observed_ms: observedMs } = report.output
    // Whatever isn't a novel is measured as a drama.
    const { metricKind, leastMs } = METRICS[requireWork(world, releaseId).kind === 'novel' ? 'novel' : 'drama']
    // The limit itself is enough: 3000 ms count for a drama, 9999 ms don't for a novel. Too short
    // a time is answered with qualified false, not refused.
    const qualified = observedMs >= leastMs
    // Keyed by event, so a repetition overwrites its own entry.
    if (qualified) world.qualifiedViews.set(eventId, releaseId)
    return success({ qualified, metricKind })
  },
}
