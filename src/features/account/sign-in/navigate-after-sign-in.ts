import { isRouteAllowedInMinorMode, minorModeRedirect } from '@/features/minor-mode/minor-mode-gate'
import { withQuery } from '@/lib/query'
import { sanitizeCreateEntryLink } from '@/lib/routes/deep-link'
import { isRootTabRoute, routePathOf } from '@/lib/routes/root-tabs'
import { relaunchPage, switchTab } from '@/platform/page-host'
import { accountConnections } from '../account-connections'
import { getAccountState } from '../account-state'
import { consumeLinkIntent, takePendingDeepLink } from '../pending-deep-link'
import { AUTH_HOME, LOGIN_SUCCESS_HOME, resolveAuthRedirect } from '../post-sign-in'
import { CONFERENCE_APPLY_ROUTE, pendingLaunchTarget } from './pending-launch-target'

/** Takes the user where they were going: to a link that has waited, else to the page that asked for the sign-in. */
export async function navigateAfterSignIn(redirectPath?: string): Promise<void> {
  if (isRouteAllowedInMinorMode(AUTH_HOME)) accountConnections.prefetchMineResources?.()
  const target = chooseTarget(redirectPath)
  if (target === CONFERENCE_APPLY_ROUTE && isRouteAllowedInMinorMode(target)) return openPremiereApplication()
  await openTarget(isRouteAllowedInMinorMode(target) ? target : (minorModeRedirect(target) ?? LOGIN_SUCCESS_HOME))
}

/** The link and the stashed page are both used up, whichever of them wins. */
function chooseTarget(redirectPath?: string): string {
  const waiting = takePendingDeepLink()
  const intent = waiting && consumeLinkIntent(waiting)
  const stashed = getAccountState().consumeRedirectOnce()
  if (redirectPath === CONFERENCE_APPLY_ROUTE) return CONFERENCE_APPLY_ROUTE
  return intent ? withQuery(`/${intent.routePath}`, intent.params) : resolveAuthRedirect(stashed ?? redirectPath)
}

async function openTarget(target: string): Promise<void> {
  const chatLink = sanitizeCreateEntryLink(target)
  if (chatLink) await relaunchPage(chatLink)
  else if (isRootTabRoute(target)) await switchTab(`/${routePathOf(target)}`)
  else await relaunchPage(target)
}

async function openPremiereApplication(): Promise<void> {
  pendingLaunchTarget.generation = getAccountState().getSessionGeneration()
  const premieres = `/${routePathOf(CONFERENCE_APPLY_ROUTE)}`
  const isOpen = (await switchTab(premieres)).ok || (await relaunchPage(premieres)).ok
  if (!isOpen) pendingLaunchTarget.generation = undefined
}
