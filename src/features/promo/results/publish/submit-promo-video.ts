import { getConsumerApiClient } from '@/api/consumer-auth'
import { chineseTextOr } from '@/lib/chinese-text'
import type { PromoVideoMeta } from '../../creations/promo-video'

/** Hands a video in for review, as it stands. A failure may be a lost answer: look at the video before saying so. */
export async function submitPromoVideo(video: PromoVideoMeta): Promise<{ ok: true } | { ok: false; message: string }> {
  const { assetId, serverVersion, declaredAiUsage, ownerUserId } = video
  const order = {
    ...{ expectedDraftSequence: serverVersion, declaredAiUsage },
    ...(ownerUserId && { submitterConfirmationId: ownerUserId }),
  }
  try {
    const path = `/api/v1/promo-videos/${encodeURIComponent(assetId)}/submit`
    await getConsumerApiClient().request(path, { method: 'POST', body: JSON.stringify(order) })
    return { ok: true }
  } catch (error) {
    const message = error instanceof Error ? error.message : ''
    return { ok: false, message: chineseTextOr(message, '提交审核失败，请稍后重试') }
  }
}
