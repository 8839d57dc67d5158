import { isOutcomeUnknown } from '@/api/api-client-error'
import { getConsumerApiClient } from '@/api/consumer-auth'
import { promoReviewOf } from '@/features/create/works/promo-states'
import { notifyWorkListsChanged } from '@/features/create/works/work-lists-changed'
import { chineseTextOr } from '@/lib/chinese-text'
import { readUntil } from '@/lib/read-until'
import type { PromoVideoMeta } from '../../creations/promo-video'
import { readPromoVideo } from '../video-reading'

type Submission =
  | { ok: true; video: PromoVideoMeta }
  /** With `isOpen` the server may have the video all the same. */
  | { ok: false; message: string; isOpen: boolean }

const NOT_HEARD = '还不知道有没有提交，请稍后重试'

export const isSubmitted = ({ reviewStatus }: PromoVideoMeta): boolean =>
  ['under-way', 'published'].includes(promoReviewOf(reviewStatus).phase)

/** Hands a video in for review, as it stands. When the answer is lost, the video itself tells how it went. */
export async function submitPromoVideo(video: PromoVideoMeta): Promise<Submission> {
  const refusal = await send(video)
  if (refusal === undefined) return noteSubmitted({ ...video, reviewStatus: 'pending', reviewReason: null })
  const after = await readUntil(
    () => readPromoVideo(video.assetId),
    (read) => !refusal.isUnheard || !read.ok || isSubmitted(read.data),
  )
  if (after.ok && isSubmitted(after.data)) return noteSubmitted(after.data)
  return {
    ok: false,
    message: refusal.isUnheard && !after.ok ? NOT_HEARD : refusal.message,
    isOpen: refusal.isUnheard && !after.ok,
  }
}

/** Its owner may look at a list of their works by now. */
export function noteSubmitted(video: PromoVideoMeta): Submission {
  notifyWorkListsChanged('promos')
  return { ok: true, video }
}

/** Gives what went wrong, if anything did. */
async function send({ assetId, serverVersion, declaredAiUsage, ownerUserId }: PromoVideoMeta) {
  const order = {
    expectedDraftSequence: serverVersion,
    declaredAiUsage,
    ...(ownerUserId && { submitterConfirmationId: ownerUserId }),
  }
  try {
    const path = `/api/v1/promo-videos/${encodeURIComponent(assetId)}/submit`
    await getConsumerApiClient().request(path, { method: 'POST', body: JSON.stringify(order) })
    return undefined
  } catch (error) {
    const message = chineseTextOr(error instanceof Error ? error.message : '', '提交审核失败，请稍后重试')
    return { message, isUnheard: isOutcomeUnknown(error) }
  }
}
