/*
 * Leads a buyer from points back to creating: waiting work of the kind 'background-resume' opens
 * the stories page, and anything else ends on the create tab.
 */
import { getConsumerLoginIdentity } from '@/features/account/login-identity'
import {
  findPointsContinuation,
  readPointsContinuation,
  setContinuationReturn,
} from '@/features/create/billing/points-continuation'
import { openPage, switchTab } from '@/platform/page-host'
import { steadyStorage } from '@/platform/steady-storage'

/** Back to the work that has waited for points, or else to any. */
export async function goCreateFromPoints(continuationId = ''): Promise<void> {
  const ownerId = getConsumerLoginIdentity()?.userId ?? ''
  const waiting = continuationId
    ? readPointsContinuation(steadyStorage, ownerId, continuationId)
    : findPointsContinuation(steadyStorage, ownerId)
  if (waiting?.kind === 'background-resume') {
    await openPage('/pages/create/my-stories', { continuationId })
    return
  }
  // Done before the tab is switched, and only for an id that the caller gave, not for work found
  // by `findPointsContinuation`.
  if (continuationId && ownerId) setContinuationReturn(ownerId, continuationId)
  await switchTab('/pages/create/create-entry')
}
