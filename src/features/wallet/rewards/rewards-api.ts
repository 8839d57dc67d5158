import * as v from 'valibot'
import { getConsumerApiClient } from '@/api/consumer-auth'
import { PUBLIC_USER_ID_PATTERN } from '@/features/account/consumer-profile'
import { readSessionOwner } from '@/features/account/session-currency'
import { instant, wholeNumber } from '@/lib/decode'
import { isObjectRecord } from '@/lib/object-record'
import { withQuery } from '@/lib/query'
import { ageMs } from '@/platform/clock'

const progressSchema = v.looseObject({
  day: v.pipe(v.string(), v.regex(/^\d{4}-\d\d-\d\d$/)),
  /** Earned by tasks until now. */
  earnedPoints: wholeNumber,
  watchMs: wholeNumber,
  watchMinutes: wholeNumber,
  loginPoints: wholeNumber,
  watchPoints: wholeNumber,
  signupPoints: wholeNumber,
  promoPoints: wholeNumber,
  viewThreshold: wholeNumber,
  viewFirst: wholeNumber,
  viewEach: wholeNumber,
  viewCap: wholeNumber,
  newcomer: v.boolean(),
  loginGranted: v.boolean(),
  watchGranted: v.boolean(),
  watchEvidenceState: v.optional(v.picklist(['unavailable', 'awaiting_cdn', 'collecting'])),
  watchEarnedPoints: v.optional(wholeNumber),
  inviteEarnedPoints: v.optional(wholeNumber),
  viewEarnedPoints: v.optional(wholeNumber),
  watchPendingMs: v.optional(wholeNumber),
})
/** What each task pays, and what has been earned. */
export type RewardsProgress = Readonly<v.InferOutput<typeof progressSchema>>

interface CheckedProgress {
  owner: string
  checkedAt: number
  value: RewardsProgress
}
let checked: CheckedProgress | null = null

/** What was read last for the signed-in person: the next page has it at once. */
export function knownRewardsProgress(youngerThanMs = Infinity): RewardsProgress | null {
  if (checked?.owner !== readSessionOwner()) checked = null
  return checked && ageMs(checked.checkedAt) < youngerThanMs ? checked.value : null
}

/** Fails with "invalid_rewards_progress" for an answer that breaks a rule, else as the request does. */
export async function fetchRewardsProgress(): Promise<RewardsProgress> {
  const owner = readSessionOwner()
  const { data } = await getConsumerApiClient().request('/api/v1/points/rewards/progress')
  const progress = v.safeParse(progressSchema, data)
  if (!progress.success) throw new Error('invalid_rewards_progress')
  if (owner && owner === readSessionOwner()) checked = { owner, checkedAt: Date.now(), value: progress.output }
  return progress.output
}

const PAGE_SIZE = 20
const referralSchema = v.object({
  publicUserId: v.pipe(v.string(), v.regex(PUBLIC_USER_ID_PATTERN)),
  registeredAt: instant,
  /** They have made a promo video. */
  generatedPromo: v.boolean(),
})
const referralsSchema = v.object({ items: v.pipe(v.array(referralSchema), v.maxLength(PAGE_SIZE)) })
/** A friend who has come by one's invitation. */
export type RewardReferral = Readonly<v.InferOutput<typeof referralSchema>>

export interface ReferralPage {
  items: readonly RewardReferral[]
  /** How many were received so far. */
  nextCursor: number | null
}

export async function fetchRewardReferrals(offset: number): Promise<ReferralPage> {
  const path = withQuery('/api/v1/points/rewards/referrals', { limit: PAGE_SIZE, offset })
  const { data } = await getConsumerApiClient().request(path)
  const page = v.safeParse(referralsSchema, isObjectRecord(data) ? data : {})
  if (!page.success) throw new Error('invalid_reward_referrals')
  const { items } = page.output
  return { items, nextCursor: items.length === PAGE_SIZE ? offset + items.length : null }
}
