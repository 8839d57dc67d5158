import type { PromoVideoMeta } from '@/features/promo/creations/promo-video'
import type { SharedCover } from '@/features/share/share-connections'
import { buildPublicShareUrl } from '@/lib/share-url'
import { CAST_ACCEPT_PAGE } from './cast-link'

/** Null when there is nothing to share, or nowhere to lead to. */
export function buildCastAcceptShareUrl(invitationId: string, capability: string, roleName = ''): string | null {
  const [id, token, role] = [invitationId, capability, roleName].map((text) => text.trim())
  if (!id || !token) return null
  return buildPublicShareUrl(CAST_ACCEPT_PAGE, {
    invitationId: id,
    capability: token,
    ...(role && { role }),
  })
}

/** Covers that a share may take when the video has none of its own. */
export function promoAlternateCovers(video: PromoVideoMeta): SharedCover[] {
  const { originalStory, originalCoverUrl: coverUrl, originalCoverMediaId: coverMediaId } = video
  const ofStory = originalStory?.state === 'ready' ? [originalStory.card] : []
  return [...ofStory, { coverUrl, coverMediaId }]
}
