import { scheduleLegalReconsentCheck } from '@/features/legal/legal-reconsent'
import { isRouteAllowedInMinorMode, minorModeRedirect } from '@/features/minor-mode/minor-mode-gate'
import { withQuery } from '@/lib/query'
import { sanitizeCreateEntryLink } from '@/lib/routes/deep-link'
import { parseLoginRedirect } from '@/lib/routes/login-redirect'
import { isRootTabRoute, routePathOf } from '@/lib/routes/root-tabs'
import {
  goBack,
  openPage,
  pageStack,
  redirectPage,
  relaunchPage,
  switchTab,
  type NavigationCall,
  type NavigationOutcome,
  type PageRecord,
} from '@/platform/page-host'
import { accountConnections } from '../account-connections'
import { getAccountState } from '../account-state'
import { consumeLinkIntent, takePendingDeepLink } from '../pending-deep-link'
import { AUTH_HOME, LOGIN_SUCCESS_HOME, resolveAuthRedirect } from '../post-sign-in'
import { CONFERENCE_APPLY_ROUTE, pendingLaunchTarget } from './pending-launch-target'

/** Takes the user where they were going: to a link that has waited, else to the page that asked for the sign-in. */
export async function navigateAfterSignIn(redirectPath?: string): Promise<void> {
  await leadTo(chooseTarget(redirectPath), relaunchPage)
}

export type SignInCall = Exclude<NavigationCall, { kind: 'back' }>

/**
 * Whoever is known again hasn't signed in: the very page that they asked for opens, as if they had been known all along.
 * `call` would have opened the sign-in, or has done so.
 */
export async function navigateKnownAgain(call: SignInCall): Promise<void> {
  const askedFor = parseLoginRedirect(call.url)?.redirectPath
  const waiting = chooseTarget(askedFor)
  await leadTo(askedFor ?? waiting, (url) => openAsAsked(url, call.kind))
}

/** What lies below stays, and so does the page itself if somebody has only tapped on something there. */
async function openAsAsked(url: string, kind: SignInCall['kind']): Promise<NavigationOutcome> {
  const [top, below] = [...pageStack()].reverse()
  const isAskedFor = (page?: PageRecord): boolean => `/${page?.fullPath}` === url
  if (top?.route === 'pages/auth/login') return isAskedFor(below) ? goBack() : redirectPage(top, url)
  if (isAskedFor(top)) return kind === 'navigate' ? { ok: true } : redirectPage(top, url)
  return kind === 'navigate' ? openPage(url) : relaunchPage(url)
}

type OpenTarget = (url: string) => Promise<NavigationOutcome>

async function leadTo(target: string, open: OpenTarget): Promise<void> {
  if (isRouteAllowedInMinorMode(AUTH_HOME)) accountConnections.prefetchMineResources?.()
  const isAllowed = isRouteAllowedInMinorMode(target)
  if (target === CONFERENCE_APPLY_ROUTE && isAllowed) await openPremiereApplication()
  else await openTarget(isAllowed ? target : (minorModeRedirect(target) ?? LOGIN_SUCCESS_HOME), open)
  // Not earlier: the documents lead back to the page that was open when they were to be confirmed.
  if (accountConnections.aiConsent?.isReady() ?? true) scheduleLegalReconsentCheck()
}

/** The link and the stashed page are both used up, though only one of them is opened. */
function chooseTarget(redirectPath?: string): string {
  const waiting = takePendingDeepLink()
  const intent = waiting && consumeLinkIntent(waiting)
  const stashed = getAccountState().consumeRedirectOnce()
  if (redirectPath === CONFERENCE_APPLY_ROUTE) return CONFERENCE_APPLY_ROUTE
  return intent ? withQuery(`/${intent.routePath}`, intent.params) : resolveAuthRedirect(stashed ?? redirectPath)
}

async function openTarget(target: string, open: OpenTarget): Promise<void> {
  const chatLink = sanitizeCreateEntryLink(target)
  const isTab = !chatLink && isRootTabRoute(target)
  const outcome = await (isTab
    ? switchTab(`/${routePathOf(target)}`)
    : chatLink
      ? relaunchPage(chatLink)
      : open(target))
  // Nobody who has signed in is left on the form.
  if (!outcome.ok && outcome.reason === 'failed') await switchTab(LOGIN_SUCCESS_HOME)
}

async function openPremiereApplication(): Promise<void> {
  pendingLaunchTarget.generation = getAccountState().getSessionGeneration()
  const premieres = `/${routePathOf(CONFERENCE_APPLY_ROUTE)}`
  const isOpen = (await switchTab(premieres)).ok || (await relaunchPage(premieres)).ok
  if (!isOpen) pendingLaunchTarget.generation = undefined
}
