import { getConsumerApiClient } from '@/api/consumer-auth'
import { PROMO_VOD_STATES } from '@/features/create/works/promo-states'
import { isObjectRecord } from '@/lib/object-record'

/** The signed-in person's promo videos, as the server tells them. Lists on the screen come from `loadPromoVideoList`. */
export async function listPromoVideosMine(): Promise<Record<string, unknown>[]> {
  const { data } = await getConsumerApiClient().request('/api/v1/promo-videos')
  const items: unknown[] = isObjectRecord(data) && Array.isArray(data.items) ? data.items : []
  return items.filter(isObjectRecord).map((video) => ({
    ...video,
    vodState: PROMO_VOD_STATES.find((state) => state === video.vodState) ?? 'none',
    reviewStatus: video.reviewStatus ?? 'draft',
  }))
}
