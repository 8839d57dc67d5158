import * as v from 'valibot'

const positiveCount = v.pipe(v.number(), v.safeInteger(), v.minValue(1))

/** An amount or a number of days that makes no sense counts as none. */
export const welcomeRewardSchema = v.object({
  state: v.string(),
  amount: v.fallback(v.optional(positiveCount), undefined),
  newcomerDays: v.fallback(v.optional(positiveCount), undefined),
})

export const decodeWelcomeReward = (reply: unknown): v.InferOutput<typeof welcomeRewardSchema> =>
  v.parse(welcomeRewardSchema, reply)
