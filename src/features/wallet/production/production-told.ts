import { findProductionOrderByIdempotencyKey } from './production-orders'
import { ownSubmissionKey, readProductionSubmissions, removeProductionSubmission } from './production-submissions'

/**
 * Call it once a buyer was told that their order is paid or over, and not before: it forgets the wish that the order came from.
 * Never fails.
 */
export async function noteProductionTold(orderId: string): Promise<void> {
  const keys = (['real', 'sandbox'] as const).flatMap((scope) => ownSubmissionKey(scope) ?? [])
  await Promise.all(keys.map((key) => forgetWishFor(orderId, key)))
}

async function forgetWishFor(orderId: string, key: string): Promise<void> {
  try {
    for (const { idempotencyKey } of readProductionSubmissions(key)) {
      const isIts = (await findProductionOrderByIdempotencyKey(idempotencyKey)) === orderId
      if (isIts) removeProductionSubmission(key, idempotencyKey)
    }
  } catch {
    // A buyer who wants the story filmed again is led to this order once more, which does no harm.
  }
}
