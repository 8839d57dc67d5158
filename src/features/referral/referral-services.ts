import { readWebLocation } from '@/platform/launch'
import { steadyStorage } from '@/platform/steady-storage'
import type { InviteReceipt } from './receipt-link'
import { referralReceipts } from './referral-receipts'
import { captureReferralScope, referralScopeOf } from './referral-scope'
import { REFERRAL_TAP, type ReferralTap } from './referral-tap'
import { reportReferralClick } from './report-referral-click'

export { reportReferralClick }

/** A receipt counts in the environment that gave it, and only for somebody who isn't signed in. */
export function acceptInviteReceipt({ environment, receipt }: InviteReceipt): boolean {
  const scope = captureReferralScope()
  return environment === scope.environment && referralReceipts.accept(environment, receipt, scope.active)
}

export function finishReferral(origin?: string): void {
  steadyStorage.remove(REFERRAL_TAP)
  referralReceipts.finish(referralScopeOf(origin))
}

/** Of the invitation that counts. One that the server hasn't answered is reported first. */
export async function readReferralToken(origin: string): Promise<string | undefined> {
  const environment = referralScopeOf(origin)
  await referralReceipts.ready(environment)
  const tap = steadyStorage.get<ReferralTap>(REFERRAL_TAP)
  if (tap) await reportReferralClick(tap.code, readWebLocation()?.origin, { clickedAt: tap.clickedAt })
  return (await referralReceipts.ready(environment))?.token
}
