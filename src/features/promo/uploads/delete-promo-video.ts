import { ApiClientError } from '@/api/api-client-error'
import { getConsumerApiClient } from '@/api/consumer-auth'
import { notifyWorkListsChanged } from '@/features/create/works/work-lists-changed'
import { isGone } from './upload-errors'

/** Deletes a promo video with everything that was uploaded for it. */
export async function discardPromo(assetId: string): Promise<void> {
  const path = `/api/v1/promo-videos/${encodeURIComponent(assetId)}`
  const { status } = await getConsumerApiClient().request(path, { method: 'DELETE' })
  // Any other answer, a friendly one too, doesn't say that the video is gone.
  if (status !== 204) throw new ApiClientError('unknown_error', '删除宣发视频未获得确认', { status })
  notifyWorkListsChanged('promos')
}

/** The same for screens. `kind` is the server's own code where there is one. */
export async function deletePromoVideo(
  assetId: string,
): Promise<{ ok: true } | { ok: false; kind: string; message: string }> {
  try {
    await discardPromo(assetId)
    return { ok: true }
  } catch (error) {
    // An earlier request may have deleted it, and its answer was lost.
    if (isGone(error)) {
      notifyWorkListsChanged('promos')
      return { ok: true }
    }
    const kind = error instanceof ApiClientError ? (error.serverCode ?? error.code) : 'network'
    return { ok: false, kind, message: (error instanceof Error && error.message) || 'promo_delete_failed' }
  }
}
