import * as v from 'valibot'
import { filledText, positiveInteger } from '@/lib/decode'

const serverTimeMs = v.pipe(v.number(), v.safeInteger())

/** Start and end in server time, then the positions in the video there, all in milliseconds. */
const intervalSchema = v.strictTuple([serverTimeMs, serverTimeMs, serverTimeMs, serverTimeMs])

export const watchRewardReportSchema = v.strictObject({
  releaseId: filledText('releaseId'),
  episodeId: filledText('episodeId'),
  mediaId: filledText('mediaId'),
  generation: positiveInteger,
  /** The token that came with the video. */
  grant: filledText('grant'),
  intervals: v.pipe(v.array(intervalSchema), v.minLength(1), v.maxLength(64)),
})

export type WatchInterval = v.InferOutput<typeof intervalSchema>
export type WatchRewardReport = v.InferOutput<typeof watchRewardReportSchema>
