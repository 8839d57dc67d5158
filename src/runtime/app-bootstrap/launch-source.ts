import { parseRouteAsLink, routeFromLocation } from '@/lib/routes/deep-link'
import { readTimeOriginMs } from '@/platform/clock'
import { readWebLocation } from '@/platform/launch'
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
  const route = location && routeFromLocation(location)
  if (!route) return { kind: 'cold', rawUrl: null }
  const parsed = parseRouteAsLink(route, Date.now())
  const inviterCode = parsed.ok ? parsed.intent.params.inv : undefined
  if (inviterCode) {
    const options = { clickedAt: readTimeOriginMs(), authorize: canReportClick }
    void neighbours.referrals?.reportClick(inviterCode, location.origin, options)
  }
  return { kind: 'cold', rawUrl: route, webOrigin: location.origin }
}
