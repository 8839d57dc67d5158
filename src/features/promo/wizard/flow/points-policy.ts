/*
 * Asks the server for the points needed to begin, and checks the answer's shape before it is used.
 * Somebody signed in with a valid source is asked for by work and version; others get the
 * anonymous answer.
 */
import * as v from 'valibot'
import { getConsumerApiClient } from '@/api/consumer-auth'
import { assertConsumerScope, captureConsumerScope } from '@/api/service-runtime'
import { getConsumerLoginIdentity } from '@/features/account/login-identity'
import { withQuery } from '@/lib/query'
import { isValidPromoSource } from '../../creations/creation-record'
import type { PromoPreparationSource } from '../../creations/preparation-client/preparation-record'

const POLICY = 'per-stage-v1'
/**
 * Null passes, but 0, fractions and another policy name do not, so they end in the error below.
 */
const policySchema = v.object({
  points_policy: v.literal(POLICY),
  initial_points: v.nullable(v.pipe(v.number(), v.safeInteger(), v.minValue(1))),
})

/** How many points somebody needs to begin. Null when that doesn't matter. It throws when nobody can tell. */
export async function fetchPromoPointsPolicy(
  source: PromoPreparationSource,
  operationKey: string,
): Promise<number | null> {
  const scope = captureConsumerScope()
  const isOwn = getConsumerLoginIdentity() !== null && isValidPromoSource(source)
  // False when the request is anonymous, and spreading false adds no fields.
  const about = isOwn && { work_id: source.workId, version_id: source.versionId, operation_key: operationKey }
  const { data } = await getConsumerApiClient().request(
    withQuery('/api/v1/promo-creations/points-policy', { points_policy: POLICY, ...about }),
    { auth: isOwn ? 'session' : 'anonymous', responseMode: 'raw' },
  )
  // Throws if the scope changed during the request, so an answer for the former one isn't
  // returned.
  assertConsumerScope(scope)
  const policy = v.safeParse(policySchema, data)
  if (!policy.success) throw new Error('费用规则暂不可用')
  return policy.output.initial_points
}
