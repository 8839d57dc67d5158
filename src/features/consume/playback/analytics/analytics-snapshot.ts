import * as v from 'valibot'
import { filledText } from '@/lib/decode'
import { MAX_DURATION_MS } from './watched-time'

const milliseconds = v.pipe(v.number(), v.integer(), v.minValue(0), v.maxValue(MAX_DURATION_MS))

/** What the server is told of one viewing so far. The highest sequence counts. */
export const analyticsSnapshotSchema = v.strictObject({
  session_id: v.pipe(v.string(), v.uuid()),
  visitor_id: v.pipe(v.string(), v.uuid()),
  /** The viewing in the feed that led to this one in the player. */
  origin_home_session_id: v.nullable(v.string()),
  surface: v.picklist(['home', 'episode']),
  release_id: filledText('release_id'),
  episode_id: v.nullable(v.string()),
  media_id: v.nullable(v.string()),
  /** Only the feed's sessions have it. */
  home_preview_source: v.optional(v.nullable(v.string())),
  platform: v.picklist(['android', 'ios', 'harmony', 'h5']),
  app_version: v.pipe(v.string(), v.maxLength(64)),
  activated_at: v.pipe(v.string(), v.isoTimestamp()),
  sequence: v.pipe(v.number(), v.integer(), v.minValue(1)),
  first_frame_ms: v.nullable(milliseconds),
  watched_ms: milliseconds,
  duration_ms: v.nullable(milliseconds),
  completed: v.boolean(),
  end_reason: v.nullable(v.picklist(['swipe', 'exit', 'ended', 'error'])),
})

export type AnalyticsSnapshot = v.InferOutput<typeof analyticsSnapshotSchema>
export type AnalyticsSurface = AnalyticsSnapshot['surface']
export type EndReason = NonNullable<AnalyticsSnapshot['end_reason']>
