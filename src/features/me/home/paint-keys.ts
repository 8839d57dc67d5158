import type { ConsumerProfile } from '@/features/account/consumer-profile'
import { avatarFallback } from '@/lib/avatar-fallback'

/** What has a cover, under which a picture is known: another cover is another picture. */
export interface Covered {
  assetId: string
  coverMediaId?: string | null
  coverUrl?: string | null
}

export const avatarKey = ({ userId, avatarUrl, defaultNickname }: ConsumerProfile): string =>
  `avatar:${userId}:${avatarFallback(avatarUrl, defaultNickname).src}`

export const workKey = ({ assetId, coverMediaId, coverUrl }: Covered): string =>
  `work:${assetId}:${coverMediaId || coverUrl || 'default'}`

export const emptyKey = (tab: string): string => `empty:${tab}`
