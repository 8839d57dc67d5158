import * as v from 'valibot'
import { apiBaseUrl } from '@/api/service-runtime'
import { getConsumerLoginIdentity } from '@/features/account/login-identity'
import { decodeOrNull, nonEmpty } from '@/lib/decode'
import { storage } from '@/platform/storage'
import type { FundsScope } from '../payments/payment-record'
import { isAmount } from './production-terms'

const submissionSchema = v.object({
  buyerId: nonEmpty,
  storyId: nonEmpty,
  sourceVersionId: nonEmpty,
  packageId: nonEmpty,
  idempotencyKey: nonEmpty,
  quoteToken: nonEmpty,
  expectedFundsScope: v.picklist(['real', 'sandbox']),
  requirements: v.object({ source: v.literal('consumer_app') }),
  deferPayment: v.literal(true),
  pricingRevision: v.pipe(v.number(), v.safeInteger()),
  expectedAmountMinor: v.custom<number>(isAmount),
})
const submissionsSchema = v.array(submissionSchema)

/** An order as it was asked for. It is stored before it is sent, so that one whose answer is lost is never made twice. */
export type ProductionSubmission = Readonly<v.InferOutput<typeof submissionSchema>>

/** One list for each service, buyer and kind of funds. */
export const productionSubmissionKey = (apiOrigin: string, buyerId: string, fundsScope: FundsScope): string =>
  `lumo.production.submissions.v1:${encodeURIComponent(apiOrigin)}:${encodeURIComponent(buyerId)}:${fundsScope}`

/** The key for the signed-in buyer. Null when nobody is signed in, or while it isn't known which funds are in use. */
export function ownSubmissionKey(fundsScope: FundsScope | null): string | null {
  const buyerId = getConsumerLoginIdentity()?.userId
  return buyerId && fundsScope ? productionSubmissionKey(apiBaseUrl(), buyerId, fundsScope) : null
}

/** Fails when anything of it can't be read: it may stand for an order, so it is never repaired. */
export function readProductionSubmissions(key: string): readonly ProductionSubmission[] {
  const stored = storage.get(key)
  if (stored === undefined || stored === null || stored === '') return []
  const submissions = decodeOrNull(submissionsSchema, stored)
  if (!submissions) throw new Error('production_submission_unreadable')
  return submissions
}

/** The one for a story; where that isn't known, for a version of it. */
export const findProductionSubmission = (
  key: string,
  storyId: string,
  versionId: string,
): ProductionSubmission | undefined =>
  readProductionSubmissions(key).find((one) => (storyId ? one.storyId === storyId : one.sourceVersionId === versionId))

/** Gives the one that counts: an earlier one for the same story stays, unless `replacedKey` names it. */
export function saveProductionSubmission(
  key: string,
  next: ProductionSubmission,
  replacedKey?: string,
): ProductionSubmission {
  const all = readProductionSubmissions(key)
  const earlier = all.find(({ storyId }) => storyId === next.storyId)
  if (earlier && earlier.idempotencyKey !== replacedKey) return earlier
  storage.set(key, [...all.filter((one) => one !== earlier), next])
  return next
}

export function removeProductionSubmission(key: string, idempotencyKey: string): void {
  const all = readProductionSubmissions(key)
  const rest = all.filter((one) => one.idempotencyKey !== idempotencyKey)
  if (rest.length === all.length) return
  if (rest.length > 0) storage.set(key, rest)
  else storage.remove(key)
}
