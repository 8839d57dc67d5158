import { getConsumerApiClient } from '@/api/consumer-auth'
import { isObjectRecord } from '@/lib/object-record'

const VOD_STATES = ['none', 'uploaded', 'registered', 'transcoding', 'ready', 'failed']

/** The signed-in person's promo videos, as the server tells them. Lists on the screen come from `loadPromoVideoList`. */
export async function listPromoVideosMine(): Promise<Record<string, unknown>[]> {
  const { data } = await getConsumerApiClient().request('/api/v1/promo-videos')
  const items: unknown[] = isObjectRecord(data) && Array.isArray(data.items) ? data.items : []
  return items.filter(isObjectRecord).map((video) => ({
    ...video,
    vodState: VOD_STATES.find((state) => state === video.vodState) ?? 'none',
    reviewStatus: video.reviewStatus ?? 'draft',
  }))
}
