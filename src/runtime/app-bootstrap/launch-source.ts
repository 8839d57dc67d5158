import { REFERRAL_TAP, type ReferralTap } from '@/features/referral/referral-tap'
import { parseRouteAsLink, routeFromLocation } from '@/lib/routes/deep-link'
import { readTimeOriginMs } from '@/platform/clock'
import { readWebLocation } from '@/platform/launch'
import { steadyStorage } from '@/platform/steady-storage'
import { neighbours } from '../neighbours'
import type { LaunchSource } from './launch-types'
import type { NativeLinkQueue } from './native-link-queue'

/**
 * Where a cold start came from. The phone hands over a link as text; on the web build the page's own address is the link.
 * `canReportClick` settles when the session is known: an invitation only counts for somebody who isn't signed in.
 */
export function resolveColdLaunch(queue: NativeLinkQueue | undefined, canReportClick: Promise<boolean>): LaunchSource {
  try {
    return __PHONE__ ? { kind: 'cold', rawUrl: queue?.cold() ?? null } : resolveWebLaunch(canReportClick)
  } catch {
    return { kind: 'cold', rawUrl: null }
  }
}

function resolveWebLaunch(canReportClick: Promise<boolean>): LaunchSource {
  const location = readWebLocation()
  const route = location ? routeFromLocation(location) : null
  const link = route ? parseRouteAsLink(route, Date.now()) : undefined
  const code = link?.ok && link.intent.params.inv
  if (code) steadyStorage.set(REFERRAL_TAP, { code, clickedAt: readTimeOriginMs() } satisfies ReferralTap)
  // Also that of an earlier visit, when a script or the report got lost.
  const tap = steadyStorage.get<ReferralTap>(REFERRAL_TAP)
  if (tap) {
    const options = { clickedAt: tap.clickedAt, authorize: canReportClick }
    void neighbours.referrals?.reportClick(tap.code, location?.origin, options)
  }
  return { kind: 'cold', rawUrl: route }
}
