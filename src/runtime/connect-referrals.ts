import { accountConnections } from '@/features/account/account-connections'
import { INVITE_RECEIPT_LINK_PREFIX, parseInviteReceipt } from '@/features/referral/receipt-link'
import { beginReferralHandoff, waitReferralHandoffs } from '@/features/referral/referral-handoffs'
import { referralScopeOf } from '@/features/referral/referral-scope'
import { parseDeepLink } from '@/lib/routes/deep-link'
import { neighbours } from './neighbours'

type ReferralModule = typeof import('@/features/referral/referral-services')

/** Without a connection a browser may not find the code. Then there is no invitation, and everything else goes on. */
async function ask<T>(use: (services: ReferralModule) => T): Promise<Awaited<T> | undefined> {
  try {
    return await use(await import('@/features/referral/referral-services'))
  } catch {
    return undefined
  }
}

/** Links must be recognised at once; what is done with an invitation is loaded with the first one. */
export function connectReferrals(): void {
  neighbours.referrals = {
    receiptLinkPrefix: INVITE_RECEIPT_LINK_PREFIX,
    parseInviteReceipt,
    async acceptReceipt(link) {
      const receipt = parseInviteReceipt(link)
      return receipt !== undefined && (await ask((services) => services.acceptInviteReceipt(receipt))) === true
    },
    async reportClick(...click) {
      // Until it is noted, nobody else can know that there is an invitation.
      const endHandoff = beginReferralHandoff()
      const report = ask((services) => {
        const reporting = services.reportReferralClick(...click)
        endHandoff()
        return reporting
      })
      return report.finally(endHandoff)
    },
    finish: () => ask((services) => services.finishReferral()),
    beginHandoff: (link) => (carriesInvitation(link) ? beginReferralHandoff() : undefined),
  }
  accountConnections.referrals = {
    waitForHandoffs: waitReferralHandoffs,
    // No app store hands over invitations.
    acceptInstallReferrer: async () => undefined,
    finish: (origin) => ask((services) => services.finishReferral(origin)),
  }
}

function carriesInvitation(link: string): boolean {
  const receipt = parseInviteReceipt(link)
  if (receipt) return receipt.environment === referralScopeOf()
  const parsed = /^https:/i.test(link) ? parseDeepLink(link, { source: 'https-link', now: Date.now() }) : undefined
  return parsed?.ok === true && parsed.intent.params.inv !== undefined
}
