import * as v from 'valibot'
import { refuseCall } from '@/api/api-client-error'
import { getConsumerApiClient } from '@/api/consumer-auth'
import { decodeOrNull } from '@/lib/decode'
import { PROMO_REVIEW_STATUSES, PROMO_VOD_STATES } from '../../works/promo-states'

const summariesSchema = v.strictObject({
  items: v.array(
    v.strictObject({
      assetId: v.string(),
      draftSequence: v.pipe(v.number(), v.integer(), v.minValue(0)),
      /** The version of the story that it was made from. */
      novelVersionId: v.nullable(v.string()),
      finalCutState: v.string(),
      finalCutMediaId: v.nullable(v.string()),
      vodState: v.picklist(PROMO_VOD_STATES),
      reviewStatus: v.picklist(PROMO_REVIEW_STATUSES),
      starringMode: v.picklist(['self', 'ai']),
    }),
  ),
})

/** A promo video, as the pages about its story list it. */
export type CreatorPromoSummary = v.InferOutput<typeof summariesSchema>['items'][number]

/** Throws when the list can't be had. */
export async function fetchCreatorPromoSummaries(): Promise<CreatorPromoSummary[]> {
  const { data } = await getConsumerApiClient().request('/api/v1/creator/promo-summaries')
  const summaries = decodeOrNull(summariesSchema, data)
  if (!summaries) throw refuseCall('unknown_error', '宣发摘要响应格式无效')
  return summaries.items
}
