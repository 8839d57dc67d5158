import * as v from 'valibot'
import { getConsumerApiClient } from '@/api/consumer-auth'
import { decodeOrNull } from '@/lib/decode'
import { withQuery } from '@/lib/query'
import { isProductionOrderState, type ProductionOrderState } from './production-terms'

const pageSchema = v.object({ items: v.array(v.unknown()), nextCursor: v.nullish(v.string()) })
const orderSchema = v.object({
  sourceVersionId: v.string(),
  state: v.custom<ProductionOrderState>(isProductionOrderState),
  storyAssetId: v.optional(v.unknown()),
})
const IN_EFFECT: readonly ProductionOrderState[] = ['paid', 'accepted', 'in_production', 'delivered']

export interface ProducedStory {
  assetId: string
  versionId: string
}

/** Whether a story can be filmed, or already is. "error": its author's orders don't tell. */
export async function findStoryProduction(story: ProducedStory): Promise<'available' | 'blocked' | 'error'> {
  const seen = new Set<string>()
  let cursor: string | undefined
  let isUnclear = false
  try {
    do {
      const path = withQuery('/api/v1/production-orders', { limit: 100, cursor })
      const page = decodeOrNull(pageSchema, (await getConsumerApiClient().request(path)).data)
      if (!page) return 'error'
      for (const item of page.items) {
        const order = decodeOrNull(orderSchema, item)
        if (!order) return 'error'
        if (!IN_EFFECT.includes(order.state)) continue
        if (order.sourceVersionId === story.versionId || order.storyAssetId === story.assetId) return 'blocked'
        isUnclear ||= typeof order.storyAssetId !== 'string' || !order.storyAssetId.trim()
      }
      cursor = page.nextCursor || undefined
      if (cursor && seen.has(cursor)) return 'error'
      if (cursor) seen.add(cursor)
    } while (cursor)
  } catch {
    return 'error'
  }
  return isUnclear ? 'error' : 'available'
}
