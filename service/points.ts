/*
 * Serves three points requests: the balance of the calling account, the receipt for a click on an
 * invitation, and the state of the welcome reward. The balance comes ready with the creation call,
 * while the other two look into the world. Only the welcome reward changes something by being
 * asked, since it counts the questions of an account.
 */
import { randomUUID } from 'node:crypto'
import type * as v from 'valibot'
import type { welcomeRewardSchema } from '@/features/account/welcome-reward/welcome-reward-decode'
import type { referralReceiptSchema } from '@/features/referral/referral-receipt'
import type { PointsBalance } from '@/features/wallet/points-balance'
import { inCreation } from './creation/creation-call'
import { Refusal, success } from './replies'
import { signedIn, type Routes } from './router'

type WelcomeReward = v.InferOutput<typeof welcomeRewardSchema>

/**
 * Seven days in milliseconds, counted from the moment a receipt is handed out.
 */
const RECEIPT_LIFE_MS = 7 * 24 * 3_600_000

export const pointsRoutes: Routes = {
  'GET /api/v1/points/balance': inCreation(({ creation: { points } }) =>
    success<Omit<PointsBalance, 'sources'>>({ postedMinor: points, pendingMinor: 0, availableMinor: points }),
  ),

  'POST /api/v1/points/rewards/referral-click': ({ world, body }) => {
    // The code of an invitation is the public id of the inviter, so an unknown one ends in a 404
    // and no receipt is issued.
    const inviter = [...world.accounts.values()].find(({ publicUserId }) => publicUserId === body.code)
    if (!inviter) throw new Refusal(404, 'not_found')
    const expiresAt = new Date(Date.now() + RECEIPT_LIFE_MS).toISOString()
    return success<v.InferInput<typeof referralReceiptSchema>>({ token: randomUUID(), expiresAt })
  },

  /** The points take a moment: the first question finds them on their way. */
  'GET /api/v1/points/rewards/registration-welcome': signedIn(({ world, account }) => {
    const questions = world.welcomeRewards.get(account.userId)
    if (questions === undefined) return success<WelcomeReward>({ state: 'none' })
    // Counted before answering: the question that finds 0 leaves 1 behind and hears "pending", the
    // next one finds 1 and hears "credited".
    world.welcomeRewards.set(account.userId, questions + 1)
    if (questions === 0) return success<WelcomeReward>({ state: 'pending' })
    return success<WelcomeReward>({ state: 'credited', amount: 100, newcomerDays: 7 })
  }),
}
