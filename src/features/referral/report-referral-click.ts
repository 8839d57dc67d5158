import { isRefusal } from '@/api/api-client-error'
import { getConsumerApiClient, getConsumerSession } from '@/api/consumer-auth'
import { captureConsumerScope } from '@/api/service-runtime'
import { isAppPageOrigin } from '@/lib/environments'
import { hasOutlived } from '@/platform/clock'
import { steadyStorage } from '@/platform/steady-storage'
import type { ReferralReceipt } from './referral-receipt'
import { referralReceipts } from './referral-receipts'
import { captureReferralScope } from './referral-scope'
import { REFERRAL_TAP, type ReferralTap } from './referral-tap'

const TIMEOUT_MS = 4000
const LONGEST_LIFE_MS = 7 * 24 * 3_600_000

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
  let answeredAt: number | undefined
  async function fetchReceipt(inviter: string, clickedAt: number): Promise<unknown> {
    if (authorize) {
      if (!(await authorize)) return undefined
      const settled = captureReferralScope()
      if (settled.environment !== environment || settled.service !== service) return undefined
      isActive = settled.active
    }
    if (!isActive()) return undefined
    // What is so old counts no more, as if it was refused.
    const answer = hasOutlived(LONGEST_LIFE_MS, clickedAt) ? Promise.resolve() : requestReceipt(inviter)
    if (await answer.then(() => true, isRefusal)) answeredAt = clickedAt
    return answer
  }
  const receipt = await referralReceipts.capture(environment, code, fetchReceipt, () => isActive(), options)
  // Another window may have written down a newer one.
  if (steadyStorage.get<ReferralTap>(REFERRAL_TAP)?.clickedAt === answeredAt) steadyStorage.remove(REFERRAL_TAP)
  return receipt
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
