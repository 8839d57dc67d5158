import type { ConsumerProfile } from '@/features/account/consumer-profile'
import { avatarFallback } from '@/lib/avatar-fallback'

/** What has a cover, under which a picture is known: another cover is another picture. */
export interface Covered {
  assetId: string
  coverMediaId?: string | null
  coverUrl?: string | null
}

const coverName = ({ coverMediaId, coverUrl }: Omit<Covered, 'assetId'>): string =>
  coverMediaId || coverUrl || 'default'

export const heroKey = (profile: ConsumerProfile, region: string): string =>
  `hero:${profile.userId}:${coverName(profile)}:${region}`

export const avatarKey = ({ userId, avatarUrl, defaultNickname }: ConsumerProfile): string =>
  `avatar:${userId}:${avatarFallback(avatarUrl, defaultNickname).src}`

export const workKey = (work: Covered): string => `work:${work.assetId}:${coverName(work)}`
export const eyeKey = ({ assetId }: Covered): string => `work-eye:${assetId}`
export const emptyKey = (tab: string): string => `empty:${tab}`
export const staticKey = (src: string): string => `static:${src}`
