import { getAccountState } from '@/features/account/account-state'

/** Answers belong to the account that they were asked for under. */
export function dramaDetailScopeKey(): string {
  const account = getAccountState()
  return JSON.stringify([account.getAccountId(), account.getSessionGeneration()])
}
