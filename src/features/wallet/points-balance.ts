/*
 * Fetches the points balance and checks it before anyone uses it. The three amounts are required,
 * and an answer without them throws `points_balance_invalid`. The split by source is optional and
 * checked apart, so a bad one only makes `sources` null.
 */
import * as v from 'valibot'
import { getConsumerApiClient } from '@/api/consumer-auth'

const amount = v.pipe(v.number(), v.safeInteger())
const sourcesSchema = v.object({ activityMinor: amount, purchasedMinor: amount })
const balanceSchema = v.object({
  postedMinor: amount,
  pendingMinor: amount,
  availableMinor: amount,
  sourceStatus: v.optional(v.unknown()),
  sources: v.optional(v.unknown()),
})

/** One unit is one point. */
export interface PointsBalance {
  postedMinor: number
  pendingMinor: number
  availableMinor: number
  /** Null unless they make up what is available. */
  sources: v.InferOutput<typeof sourcesSchema> | null
}

function readSources({ sourceStatus, sources, availableMinor }: v.InferOutput<typeof balanceSchema>) {
  const known = v.safeParse(sourcesSchema, sources)
  if (sourceStatus !== 'ready' || !known.success) return null
  // With 30 from activity and 70 purchased, the split is kept for an available balance of 100 and
  // dropped for one of 90.
  return known.output.activityMinor + known.output.purchasedMinor === availableMinor ? known.output : null
}

export async function fetchPointsBalance(): Promise<PointsBalance> {
  const { data } = await getConsumerApiClient().request('/api/v1/points/balance')
  const balance = v.safeParse(balanceSchema, data)
  if (!balance.success) throw new Error('points_balance_invalid')
  const { postedMinor, pendingMinor, availableMinor } = balance.output
  return { postedMinor, pendingMinor, availableMinor, sources: readSources(balance.output) }
}
