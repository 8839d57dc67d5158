import * as v from 'valibot'
import { filled } from '@/lib/decode'
import { WORK_STATUSES } from './work-status-policy'

export const count = v.pipe(v.number(), v.safeInteger(), v.minValue(0))
export const textOrNone = v.nullish(v.string())

/** What the phone's copies of stories and dramas have in common. */
export const storedWorkFields = {
  assetId: filled,
  title: v.string(),
  summary: v.string(),
  visibility: v.string(),
  itemCount: count,
  releasePreset: v.nullish(v.picklist(['public', 'friends', 'private'])),
  tags: v.optional(v.array(v.string())),
  coverUrl: textOrNone,
  coverMediaId: textOrNone,
  productionVersionId: textOrNone,
  workStatus: v.optional(v.picklist(WORK_STATUSES)),
  stats: v.optional(v.object({ likeCount: count, viewCount: count, playCount: count })),
}
