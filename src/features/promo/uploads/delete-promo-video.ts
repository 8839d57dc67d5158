import { failureFacts, isOutcomeUnknown, refuseCall } from '@/api/api-client-error'
import { getConsumerApiClient } from '@/api/consumer-auth'
import { notifyWorkListsChanged } from '@/features/create/works/work-lists-changed'
import { promoVideoPath } from '../creations/promo-video'
import { isGone } from './upload-errors'

/** Deletes a promo video with everything that was uploaded for it. */
export async function discardPromo(assetId: string): Promise<void> {
  const { status } = await getConsumerApiClient().request(promoVideoPath(assetId), { method: 'DELETE' })
  // Any other answer, a friendly one too, doesn't say that the video is gone.
  if (status !== 204) throw refuseCall('unknown_error', '删除宣发视频未获得确认', { status })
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
    // This request, or an earlier one, may have deleted it although its answer was lost.
    const isThere = isGone(error) ? false : isOutcomeUnknown(error) ? await hasPromo(assetId) : true
    if (isThere === false) {
      notifyWorkListsChanged('promos')
      return { ok: true }
    }
    if (isThere === undefined) return { ok: false, kind: 'unheard', message: 'promo_delete_unheard' }
    const { serverCode, code = 'network', message = 'promo_delete_failed' } = failureFacts(error)
    return { ok: false, kind: serverCode ?? code, message }
  }
}

/** Undefined when the server can't be asked. */
async function hasPromo(assetId: string): Promise<boolean | undefined> {
  try {
    await getConsumerApiClient().request(promoVideoPath(assetId))
    return true
  } catch (error) {
    return isGone(error) ? false : undefined
  }
}
