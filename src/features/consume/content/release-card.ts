/*
 * Reads one release for its viewer, either as its public card with ownership and counts or as the
 * playback descriptor of its promo preview. Both functions refuse a blank id before any request
 * and send the share token along if there is one. What the request or a decoder throws becomes a
 * failed result, so callers look at ok instead of catching.
 */
import { isObjectRecord } from '@/lib/object-record'
import { contentFailure, contentFailureOf, type ContentResult } from './content-failure'
import { decodeHomePreviewDescriptor, justArrived, type PlaybackDescriptor } from './playback-descriptor'
import { nonNegativeSafeIntOrNull } from './public-counts'
import { decodePublicContentCard, type PublicContentCard } from './public-content-card'
import { requestRelease } from './request-release'

export interface ReleaseCard extends PublicContentCard {
  /** The viewer made it. */
  isOwn: boolean
  /**
   * null where the server sends no usable count, so that an unknown number is not shown as 0.
   */
  likeCount: number | null
  favoriteCount: number | null
}

export async function fetchReleaseCard(
  releaseId: string,
  shareToken?: string | null,
): Promise<ContentResult<ReleaseCard>> {
  if (!releaseId.trim()) return contentFailure('invalid', '缺少合法作品 ID')
  try {
    const reply = await requestRelease(releaseId, { t: shareToken?.trim() })
    // Checked ahead of the decoder, so that a reply without a card gets a message of its own.
    if (!isObjectRecord(reply) || !reply.publicContentCard) return contentFailure('decode', '作品详情缺少公开卡片')
    const card = decodePublicContentCard(reply.publicContentCard)
    // A malformed count becomes null here and does not fail the card, whereas a malformed card
    // throws in the line above.
    const [likeCount, favoriteCount] = [reply.likeCount, reply.favoriteCount].map(nonNegativeSafeIntOrNull)
    return {
      ok: true,
      data: {
        ...card,
        isOwn: reply.isOwn === true,
        likeCount: likeCount ?? null,
        favoriteCount: favoriteCount ?? null,
      },
    }
  } catch (error) {
    return contentFailureOf(error, 'network', '作品不存在或不可访问')
  }
}

export async function fetchPromoPreview(
  releaseId: string,
  shareToken?: string | null,
): Promise<ContentResult<PlaybackDescriptor>> {
  if (!releaseId.trim()) return contentFailure('invalid', '缺少合法作品 ID')
  try {
    const reply = await requestRelease(releaseId, { t: shareToken?.trim() }, '/promo-preview')
    // Here the whole reply is the descriptor, not one field of it as with the card.
    return { ok: true, data: justArrived(decodeHomePreviewDescriptor(reply)) }
  } catch (error) {
    return contentFailureOf(error, 'network', '播放资源不可用')
  }
}
