import { readPromoVideo } from '@/features/promo/results/video-reading'
import type { NativeSharePayload } from '@/features/share/panel/use-native-share-panel'
import type { SharedCover } from '@/features/share/share-connections'
import type { CastInvitationReceipt } from '../records'
import { buildCastAcceptShareUrl, promoAlternateCovers } from '../share-invitation'

interface SharedRole {
  name: string
  copy: string
  shareCover?: SharedCover
  alternateCovers: readonly SharedCover[]
  loadShareCovers?: () => Promise<readonly SharedCover[]>
}

/** What the share panel gets of an open invitation, or nothing when no link can be made. */
export function sharedInvitation(
  { invitationId, token }: CastInvitationReceipt,
  { name, copy, ...covers }: SharedRole,
): NativeSharePayload | null {
  const shareUrl = buildCastAcceptShareUrl(invitationId, token, name)
  if (!shareUrl) return null
  return { title: `邀请你参演「${name}」`, subtitle: copy, shareUrl, kindLabel: '参演邀请', ...covers }
}

/** More covers for a video whose own can't be loaded. */
export async function fetchPromoCovers(assetId: string): Promise<SharedCover[]> {
  const result = await readPromoVideo(assetId)
  return result.ok && result.data.assetId === assetId ? [result.data, ...promoAlternateCovers(result.data)] : []
}
