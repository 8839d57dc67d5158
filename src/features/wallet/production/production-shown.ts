import { apiBaseUrl } from '@/api/service-runtime'
import { getConsumerLoginIdentity } from '@/features/account/login-identity'
import { findProductionOrderByIdempotencyKey } from './production-orders'
import {
  productionSubmissionKey,
  readProductionSubmissions,
  removeProductionSubmission,
} from './production-submissions'

/**
 * To be called by whoever shows an order, and by nobody before: once its buyer has read that it is paid or over, the wish that it
 * came from is forgotten. Never fails.
 */
export async function noteProductionShown(orderId: string, state: string): Promise<void> {
  const buyerId = getConsumerLoginIdentity()?.userId
  if (!buyerId || state === 'awaiting_payment') return
  const keys = (['real', 'sandbox'] as const).map((scope) => productionSubmissionKey(apiBaseUrl(), buyerId, scope))
  await Promise.all(keys.map((key) => forgetWishFor(orderId, key)))
}

async function forgetWishFor(orderId: string, key: string): Promise<void> {
  try {
    for (const { idempotencyKey } of readProductionSubmissions(key)) {
      const isIts = (await findProductionOrderByIdempotencyKey(idempotencyKey)) === orderId
      if (isIts) removeProductionSubmission(key, idempotencyKey)
    }
  } catch {
    // Whoever wants the story filmed again is led to this order once more, which does no harm.
  }
}
