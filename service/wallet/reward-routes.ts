import { randomUUID } from 'node:crypto'
import type * as v from 'valibot'
import type { welcomeRewardSchema } from '@/features/account/welcome-reward/welcome-reward-decode'
import type { referralReceiptSchema } from '@/features/referral/referral-receipt'
import type { RewardReferral, RewardsProgress } from '@/features/wallet/rewards/rewards-api'
import { Refusal, success } from '../replies'
import { signedIn, type Routes } from '../router'
import { accountOf } from './points-account'
import { addPoints } from './postings'
import { listReferrals } from './sample-referrals'
import { describeRewards } from './rewards'

type WelcomeReward = v.InferOutput<typeof welcomeRewardSchema>

const WELCOME_POINTS = 100
const DAY_MS = 24 * 3_600_000
const RECEIPT_LIFE_MS = 7 * DAY_MS
const SIGNUP_POINTS = 200
const PROMO_POINTS = 100
/** Friends who came by the invitation of whoever asks: one page and a bit. */
const INVITED = 23

const hasMadePromo = (place: number): boolean => place % 3 === 0
const invitedFriend = (place: number): RewardReferral => ({
  publicUserId: String(820_140_350 + place * 37),
  registeredAt: new Date(Date.now() - (place + 1) * DAY_MS).toISOString(),
  generatedPromo: hasMadePromo(place),
})
const invitedFriends = Array.from({ length: INVITED }, (_, place) => place)

export const rewardRoutes: Routes = {
  'GET /api/v1/points/rewards/progress': signedIn(({ world, account }) =>
    success(describeRewards(world, account.userId)),
  ),
  'GET /api/v1/points/rewards/referrals': signedIn(({ account, url }) => {
    const offset = Number(url.searchParams.get('offset') ?? 0)
    const limit = Math.min(20, Number(url.searchParams.get('limit') ?? 20))
    return success({ items: listReferrals(account.userId).slice(offset, offset + limit) })
  }),

  'POST /api/v1/points/rewards/referral-click': ({ world, body }) => {
    const inviter = [...world.accounts.values()].find(({ publicUserId }) => publicUserId === body.code)
    if (!inviter) throw new Refusal(404, 'not_found')
    const expiresAt = new Date(Date.now() + RECEIPT_LIFE_MS).toISOString()
    return success<v.InferInput<typeof referralReceiptSchema>>({ token: randomUUID(), expiresAt })
  },

  /** The points take a moment: the first question finds them on their way. */
  'GET /api/v1/points/rewards/registration-welcome': signedIn(({ world, account }) => {
    const questions = world.welcomeRewards.get(account.userId)
    if (questions === undefined) return success<WelcomeReward>({ state: 'none' })
    world.welcomeRewards.set(account.userId, questions + 1)
    if (questions === 0) return success<WelcomeReward>({ state: 'pending' })
    if (questions === 1) {
      const reason = { operation: 'points.welcome_grant', categoryCode: 'activity' } as const
      addPoints(accountOf(world.points, account.userId), 'activity', WELCOME_POINTS, reason)
    }
    return success<WelcomeReward>({ state: 'credited', amount: WELCOME_POINTS, newcomerDays: 7 })
  }),

  'GET /api/v1/points/rewards/progress': signedIn(() => {
    const inviteEarnedPoints = INVITED * SIGNUP_POINTS + invitedFriends.filter(hasMadePromo).length * PROMO_POINTS
    return success<RewardsProgress>({
      ...{ day: new Date().toISOString().slice(0, 10), newcomer: false, loginGranted: true, loginPoints: 0 },
      ...{ watchMs: 12 * 60_000, watchMinutes: 30, watchPoints: 20, watchGranted: false, watchEarnedPoints: 800 },
      ...{ signupPoints: SIGNUP_POINTS, promoPoints: PROMO_POINTS, inviteEarnedPoints },
      ...{ viewThreshold: 20, viewFirst: 20, viewEach: 1, viewCap: 500, viewEarnedPoints: 0 },
      earnedPoints: 800 + inviteEarnedPoints,
    })
  }),

  'GET /api/v1/points/rewards/referrals': signedIn(({ url }) => {
    const offset = Number(url.searchParams.get('offset'))
    return success({ items: invitedFriends.slice(offset, offset + 20).map(invitedFriend) })
  }),
}
