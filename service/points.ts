import type * as v from 'valibot'
import type { welcomeRewardSchema } from '@/features/account/welcome-reward/welcome-reward-decode'
import { success } from './replies'
import { signedIn, type Routes } from './router'

type WelcomeReward = v.InferOutput<typeof welcomeRewardSchema>

export const pointsRoutes: Routes = {
  /** The points take a moment: the first question finds them on their way. */
  'GET /api/v1/points/rewards/registration-welcome': signedIn(({ world, account }) => {
    const questions = world.welcomeRewards.get(account.userId)
    if (questions === undefined) return success<WelcomeReward>({ state: 'none' })
    world.welcomeRewards.set(account.userId, questions + 1)
    if (questions === 0) return success<WelcomeReward>({ state: 'pending' })
    return success<WelcomeReward>({ state: 'credited', amount: 100, newcomerDays: 7 })
  }),
}
