/*
 * Gives the field schemas shared by stored stories and dramas, to be spread into a larger object
 * schema.
 */
import * as v from 'valibot'
import { filled, wholeNumber } from '@/lib/decode'
import { WORK_STATUSES } from './work-status-policy'

/**
 * Accepts a string, null or undefined and changes nothing, so an empty string stays an empty
 * string.
 */
export const textOrNone = v.nullish(v.string())

/** What the phone's copies of stories and dramas have in common. */
export const storedWorkFields = {
  assetId: filled,
  title: v.string(),
  summary: v.string(),
  visibility: v.string(),
  itemCount: wholeNumber,
  releasePreset: v.nullish(v.picklist(['public', 'friends', 'private', 'other'])),
  tags: v.optional(v.array(v.string())),
  coverUrl: textOrNone,
  coverMediaId: textOrNone,
  productionVersionId: textOrNone,
  workStatus: v.optional(v.picklist(WORK_STATUSES)),
  stats: v.optional(v.object({ likeCount: wholeNumber, viewCount: wholeNumber, playCount: wholeNumber })),
}
