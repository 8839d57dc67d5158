import * as v from 'valibot'
import { analyticsSnapshotSchema } from '@/features/consume/playback/analytics/analytics-snapshot'
import { Refusal, success } from './replies'
import type { Routes } from './router'

const uploadSchema = v.strictObject({
  snapshots: v.pipe(v.array(analyticsSnapshotSchema), v.minLength(1), v.maxLength(20)),
})

export const playbackAnalyticsRoutes: Routes = {
  /** Snapshots may arrive twice or out of order; the highest sequence of a session counts. */
  'POST /api/v1/playback-analytics/sessions': ({ world, body }) => {
    const upload = v.safeParse(uploadSchema, body)
    if (!upload.success) throw new Refusal(400, 'validation_error', upload.issues[0].message)
    for (const snapshot of upload.output.snapshots) {
      const known = world.playbackSessions.get(snapshot.session_id)
      if (!known || known.sequence < snapshot.sequence) world.playbackSessions.set(snapshot.session_id, snapshot)
    }
    return success({})
  },
}

/** How the videos were watched, the latest session last. */
export const playbackAnalyticsTools: Routes = {
  'GET /dev/playback-sessions': ({ world }) => success([...world.playbackSessions.values()]),
}
