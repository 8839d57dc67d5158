/*
 * Answers questions about rewards: progress, invited friends, a receipt for an invitation, and the
 * welcome points. Routes inside signedIn work for the account that asks, while the referral click
 * needs none and finds the inviter by the code in the body. The welcome route moves on with each
 * call: the number kept for a user in world.welcomeRewards takes it from pending to credited.
 */
import { randomUUID } from 'node:crypto'
import type * as v from 'valibot'
import type { welcomeRewardSchema } from '@/features/account/welcome-reward/welcome-reward-decode'
import type { referralReceiptSchema } from '@/features/referral/referral-receipt'
import { Refusal, success } from '../replies'
import { signedIn, type Routes } from '../router'
import { accountOf } from './points-account'
import { addPoints } from './postings'
import { listReferrals } from './sample-referrals'
import { describeRewards } from './rewards'

type WelcomeReward = v.InferOutput<typeof welcomeRewardSchema>

const WELCOME_POINTS = 100
const RECEIPT_LIFE_MS = 7 * 24 * 3_600_000

export const rewardRoutes: Routes = {
  'GET /api/v1/points/rewards/progress': signedIn(({ world, account }) =>
    success(describeRewards(world, account.userId)),
  ),
  'GET /api/v1/points/rewards/referrals': signedIn(({ account, url }) => {
    const offset = Number(url.searchParams.get('offset') ?? 0)
    // A page holds 20 at most, even if more are asked for: of 23 referrals, offset 20 brings the
    // last 3.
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
    // Counting before answering is what makes the grant happen once: the call that finds 0 says
    // pending, the one that finds 1 adds the points, and those that find 2 or more only repeat
    // that they are credited.
    world.welcomeRewards.set(account.userId, questions + 1)
    if (questions === 0) return success<WelcomeReward>({ state: 'pending' })
    if (questions === 1) {
      const reason = { operation: 'points.welcome_grant', categoryCode: 'activity' } as const
      addPoints(accountOf(world.points, account.userId), 'activity', WELCOME_POINTS, reason)
    }
    return success<WelcomeReward>({ state: 'credited', amount: WELCOME_POINTS, newcomerDays: 7 })
  }),
}
