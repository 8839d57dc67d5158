import { accountConnections } from '@/features/account/account-connections'
import { INVITE_RECEIPT_LINK_PREFIX, parseInviteReceipt } from '@/features/referral/receipt-link'
import { beginReferralHandoff, waitReferralHandoffs } from '@/features/referral/referral-handoffs'
import { referralScopeOf } from '@/features/referral/referral-scope'
import { parseDeepLink } from '@/lib/routes/deep-link'
import { neighbours } from './neighbours'

const load = () => import('@/features/referral/referral-services')

/** Links must be recognised at once; what is done with an invitation is loaded with the first one. */
export function connectReferrals(): void {
  neighbours.referrals = {
    receiptLinkPrefix: INVITE_RECEIPT_LINK_PREFIX,
    parseInviteReceipt,
    async acceptReceipt(link, now) {
      const receipt = parseInviteReceipt(link, now)
      return receipt !== undefined && (await load()).acceptInviteReceipt(receipt)
    },
    reportClick: async (...click) => (await load()).reportReferralClick(...click),
    finish: async () => (await load()).finishReferral(),
    beginHandoff: (link) => (carriesInvitation(link) ? beginReferralHandoff() : undefined),
  }
  accountConnections.referrals = {
    waitForHandoffs: waitReferralHandoffs,
    // No app store hands over invitations yet.
    acceptInstallReferrer: async () => undefined,
    readReadyToken: async (origin) => (await load()).readReferralToken(origin),
    finish: async (origin) => (await load()).finishReferral(origin),
  }
}

function carriesInvitation(link: string): boolean {
  const now = Date.now()
  const receipt = parseInviteReceipt(link, now)
  if (receipt) return receipt.environment === referralScopeOf()
  const parsed = link.startsWith('https://') ? parseDeepLink(link, { source: 'https-link', now }) : undefined
  return parsed?.ok === true && parsed.intent.params.inv !== undefined
}
