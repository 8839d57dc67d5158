import * as v from 'valibot'
import { positiveInteger } from '@/lib/decode'

/** An amount or a number of days that makes no sense counts as none. */
export const welcomeRewardSchema = v.object({
  state: v.string(),
  amount: v.fallback(v.optional(positiveInteger), undefined),
  newcomerDays: v.fallback(v.optional(positiveInteger), undefined),
})

export const decodeWelcomeReward = (reply: unknown): v.InferOutput<typeof welcomeRewardSchema> =>
  v.parse(welcomeRewardSchema, reply)
