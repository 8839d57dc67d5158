import { getConsumerApiClient, getConsumerSession } from '@/api/consumer-auth'
import { captureConsumerScope } from '@/api/service-runtime'
import { isAppPageOrigin } from '@/lib/environments'
import type { ReferralReceipt } from './referral-receipt'
import { referralReceipts } from './referral-receipts'
import { captureReferralScope } from './referral-scope'

const TIMEOUT_MS = 4000

export interface ClickOptions {
  clickedAt?: number
  /** Tries a click again that failed. */
  retryId?: number
  /** Web build: the page reports a click before it knows whether somebody is signed in. */
  authorize?: Promise<boolean>
}

/** Somebody has tapped an invitation. Gives the receipt that the next sign-in sends along. */
export async function reportReferralClick(
  code: string,
  linkOrigin: string | undefined,
  { authorize, ...options }: ClickOptions = {},
): Promise<ReferralReceipt | undefined> {
  const scope = captureReferralScope()
  const { environment, service } = scope
  const isOurLink = linkOrigin === undefined || isAppPageOrigin(linkOrigin, environment)
  if (!scope.active() || !environment || !isOurLink) return undefined

  const isStillGuest = (): boolean => captureConsumerScope() === service && !getConsumerSession().getAccessToken()
  let isActive = authorize ? isStillGuest : scope.active
  async function fetchReceipt(inviter: string): Promise<unknown> {
    if (authorize) {
      if (!(await authorize)) return undefined
      const settled = captureReferralScope()
      if (settled.environment !== environment || settled.service !== service) return undefined
      isActive = settled.active
    }
    return isActive() ? requestReceipt(inviter) : undefined
  }
  return referralReceipts.capture(environment, code, fetchReceipt, () => isActive(), options)
}

async function requestReceipt(code: string): Promise<unknown> {
  const { data } = await getConsumerApiClient().request('/api/v1/points/rewards/referral-click', {
    method: 'POST',
    auth: 'anonymous',
    timeoutMs: TIMEOUT_MS,
    body: JSON.stringify({ code }),
  })
  return data
}
