import { failureFacts, isRefusal, isStillAtIt } from '@/api/api-client-error'
import { NOT_ADMITTED, refusalOf, toPromoWorkbenchError } from '../workbench/workbench-error'

function isConflict(failure: unknown, ...codes: string[]): boolean {
  const { status, serverCode = '' } = failureFacts(failure)
  return status === 409 && codes.includes(serverCode)
}

/** The server has looked at it and won't do it. Sending it again would change nothing. */
export function isRefused(failure: unknown): boolean {
  // After a 413 the creator reads that it is still being worked on, so it isn't over.
  const isTold = toPromoWorkbenchError(failure).kind !== 'pending'
  return (isTold && refusalOf(failure) === 'content') || isConflict(failure, NOT_ADMITTED)
}

/** The server won't give the role to this person, or not as they were looked at: they can only be confirmed anew. */
export const isChoiceRefused = (failure: unknown): boolean => refusalOf(failure) !== undefined && !isStillAtIt(failure)

/** The story has changed since the person was looked at. */
export const isRoleChanged = (failure: unknown): boolean =>
  isConflict(failure, 'person_role_changed', 'promo_review_person_role_changed')

/** What was confirmed before can't be taken over any more. */
export const isReuseRefused = (failure: unknown): boolean =>
  isConflict(failure, 'promo_review_person_preview_reuse_unavailable')

export const isUseMissing = (failure: unknown): boolean =>
  failureFacts(failure).status === 404 && failureFacts(failure).serverCode === 'promo_q4_use_missing'

/** The server may have it, or may not. */
export function mayHaveArrived(failure: unknown): boolean {
  // The server can also refuse with a status above 500, such as 507.
  if (refusalOf(failure)) return false
  return !isRefusal(failure)
}

/** Gives nothing when there is no such thing. Every other failure stays one. */
export async function unlessMissing<T>(reading: Promise<T>, isMissing = isNotFound): Promise<T | undefined> {
  try {
    return await reading
  } catch (failure) {
    if (isMissing(failure)) return undefined
    throw failure
  }
}
const isNotFound = (failure: unknown): boolean => failureFacts(failure).status === 404
