import type { RewardReferral } from '@/features/wallet/rewards/rewards-api'
import { findSamplePerson } from '../people'

const COUNT = 23
const DAY_MS = 24 * 3_600_000

/** Friends who came by an invitation of 林晚's, the latest first: more than a page of them. Every third has made a promo video. */
export function listReferrals(userId: string): RewardReferral[] {
  if (userId !== findSamplePerson('linwan')?.userId) return []
  return Array.from({ length: COUNT }, (_, index) => ({
    publicUserId: String(730_251_908 + index * 1_207_331),
    registeredAt: new Date(Date.now() - (index * 2 + 1) * DAY_MS).toISOString(),
    generatedPromo: index % 3 === 0,
  }))
}
