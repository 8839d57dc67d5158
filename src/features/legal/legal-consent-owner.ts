/*
 * Captures who is signed in, as an account id with its session generation, so that work which
 * takes a while can check afterwards that the same owner is still there.
 */
import { getConsumerSession } from '@/api/consumer-auth'
import { getAccountState } from '@/features/account/account-state'
import { getConsumerLoginIdentity } from '@/features/account/login-identity'

/** Who is asked to confirm. */
export interface LegalConsentOwner {
  readonly accountId: string
  readonly generation: number
}

export function captureLegalConsentOwner(): LegalConsentOwner | undefined {
  const account = getAccountState()
  const accountId = account.getAccountId()
  const isSignedIn = Boolean(getConsumerSession().getAccessToken())
  // Account state, access token and login identity must all speak for the same person; otherwise
  // there is no owner.
  if (!accountId || !isSignedIn || getConsumerLoginIdentity()?.userId !== accountId) return undefined
  return { accountId, generation: account.getSessionGeneration() }
}

export function isCurrentOwner({ accountId, generation }: LegalConsentOwner): boolean {
  const current = captureLegalConsentOwner()
  // The same account in another session generation is no longer the same owner.
  return current?.accountId === accountId && current.generation === generation
}
