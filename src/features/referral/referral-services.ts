import type { InviteReceipt } from './receipt-link'
import { referralReceipts } from './referral-receipts'
import { captureReferralScope, referralScopeOf } from './referral-scope'

export { reportReferralClick } from './report-referral-click'

/** A receipt counts in the environment that gave it, and only for somebody who isn't signed in. */
export function acceptInviteReceipt({ environment, receipt }: InviteReceipt): boolean {
  const scope = captureReferralScope()
  return environment === scope.environment && referralReceipts.accept(environment, receipt, scope.active)
}

export const finishReferral = (origin?: string): void => referralReceipts.finish(referralScopeOf(origin))

export async function readReferralToken(origin: string): Promise<string | undefined> {
  return (await referralReceipts.ready(referralScopeOf(origin)))?.token
}
