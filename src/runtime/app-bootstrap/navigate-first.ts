import { accountConnections } from '@/features/account/account-connections'
import { hasConsumerSession } from '@/features/account/session-guard'
import { isRouteAllowedInMinorMode, minorModeRedirect } from '@/features/minor-mode/minor-mode-gate'
import { refreshMinorModeStatus } from '@/features/minor-mode/minor-mode-status'
import { loginUrlWithRedirect, sanitizeLoginRedirect } from '@/lib/routes/login-redirect'
import { routePathOf } from '@/lib/routes/root-tabs'
import { topPage } from '@/platform/page-host'
import { writeLog } from '@/platform/log'
import { neighbours } from '../neighbours'
import { hasLeftHome, navigateFirstPage } from './first-navigation'
import { APP_STARTUP_ROUTE, STARTUP_HOME_ROUTE } from './home-target'
import type { FirstPageTarget, LaunchSource } from './launch-types'
import { getSplashCloser } from './splash-closer'

const SIGN_IN_ROUTE = 'pages/auth/login'
/** The welcome page begins under the splash; it is shown once its first pictures stand. */
const SPLASH_OVER_WELCOME_MS = 1700

export async function navigateFirst(wanted: FirstPageTarget, kind: LaunchSource['kind']): Promise<void> {
  const wasConsentReady = isConsentReady()
  const { url, reason } = await passGates(wanted)
  if (kind === 'cold') prefetchFeed(url, reason)
  if (!wasConsentReady && isConsentReady()) await startNextDayRecommendation()
  if (!hasUserGoneOn(url, kind)) await navigateFirstPage(url)
  getSplashCloser().afterFirstNavigation(reason === 'app-startup' ? SPLASH_OVER_WELCOME_MS : undefined)
}

/** A sign-in that has begun is not begun anew by a link that needs one. */
function hasUserGoneOn(url: string, kind: LaunchSource['kind']): boolean {
  if (kind === 'cold') return hasLeftHome()
  return topPage()?.route === SIGN_IN_ROUTE && routePathOf(url) === SIGN_IN_ROUTE
}

export function isConsentReady(): boolean {
  return accountConnections.aiConsent?.isReady() ?? true
}

export async function startNextDayRecommendation(): Promise<void> {
  await neighbours.nextDayRecommendation?.onSession()
  await neighbours.nextDayRecommendation?.rememberOwner()
}

async function passGates(target: FirstPageTarget): Promise<FirstPageTarget> {
  const consent = accountConnections.aiConsent
  if (!consent?.isRequired() || !consent.hasScope() || (await consent.ensure({ prompt: false }))) {
    return passMinorMode(target)
  }
  consent.setReturnUrl(target.url)
  return passMinorMode({ ...target, url: consent.route })
}

/**
 * Until the first status has arrived, a signed-in user may open only a few pages. Opening any other would be refused and
 * the start would fail, so it waits for the status; what is still refused leads to the page that is allowed instead.
 */
async function passMinorMode(target: FirstPageTarget): Promise<FirstPageTarget> {
  const { url } = target
  if (isRouteAllowedInMinorMode(url)) return target
  if (hasConsumerSession()) {
    await refreshMinorModeStatus()
    if (isRouteAllowedInMinorMode(url)) return target
  }
  const instead = minorModeRedirect(url) ?? STARTUP_HOME_ROUTE
  return { url: isRouteAllowedInMinorMode(instead) ? instead : signInFor(url), reason: 'default-home' }
}

/** It leads on to what a link has promised, also when the session comes back by itself. */
const signInFor = (url: string): string =>
  url !== STARTUP_HOME_ROUTE && sanitizeLoginRedirect(url) ? loginUrlWithRedirect(url) : `/${SIGN_IN_ROUTE}`

function prefetchFeed(url: string, reason: FirstPageTarget['reason']): void {
  const opensWelcome = url === APP_STARTUP_ROUTE && reason === 'app-startup'
  const opensHome = url === STARTUP_HOME_ROUTE && (reason === 'default-home' || reason === 'session-home')
  if (!__PHONE__ || !(opensWelcome || opensHome)) return
  try {
    neighbours.startupFeed?.prefetch()
  } catch (error) {
    writeLog({
      level: 'warning',
      source: 'runtime/app-bootstrap',
      message: '[LUMO_HOME_STARTUP] prefetch_setup_failed',
      error,
    })
  }
}
