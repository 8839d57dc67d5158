import { accountConnections } from '@/features/account/account-connections'
import { hasConsumerSession } from '@/features/account/session-guard'
import { isRouteAllowedInMinorMode, minorModeRedirect } from '@/features/minor-mode/minor-mode-gate'
import { refreshMinorModeStatus } from '@/features/minor-mode/minor-mode-status'
import { routePathOf } from '@/lib/routes/root-tabs'
import { topPage } from '@/platform/page-host'
import { writeLog } from '@/platform/log'
import { neighbours } from '../neighbours'
import { navigateFirstPage } from './first-navigation'
import { STARTUP_HOME_ROUTE } from './home-target'
import type { FirstPageTarget, LaunchSource } from './launch-types'
import { getSplashCloser } from './splash-closer'

const SIGN_IN_ROUTE = 'pages/auth/login'
/** The welcome page begins under the splash; it is shown once its first pictures stand. */
const SPLASH_OVER_WELCOME_MS = 1700
const STATUS_LIMIT_MS = 5000

export async function navigateFirst(target: FirstPageTarget, kind: LaunchSource['kind']): Promise<void> {
  const wasConsentReady = isConsentReady()
  const url = await passGates(target.url)
  if (kind === 'cold') prefetchFeed(url, target.reason)
  if (!wasConsentReady && isConsentReady()) await rememberNextDayOwner()
  const isSignInOpen = kind === 'hot' && routePathOf(url) === SIGN_IN_ROUTE && topPage()?.route === SIGN_IN_ROUTE
  if (!isSignInOpen) await navigateFirstPage(url)
  getSplashCloser().afterFirstNavigation(target.reason === 'app-startup' ? SPLASH_OVER_WELCOME_MS : undefined)
}

function isConsentReady(): boolean {
  return accountConnections.aiConsent?.isReady() ?? true
}

export async function rememberNextDayOwner(): Promise<void> {
  await neighbours.nextDayRecommendation?.onSession()
  await neighbours.nextDayRecommendation?.rememberOwner()
}

async function passGates(url: string): Promise<string> {
  const consent = accountConnections.aiConsent
  const needsConsent = consent?.isRequired() && consent.hasScope() && !(await consent.ensure({ prompt: false }))
  if (!needsConsent) return passMinorMode(url)
  consent?.setReturnUrl(url)
  return passMinorMode(consent?.route ?? url)
}

/**
 * Until the first status has arrived, a signed-in user may open only a few pages. Opening any other would be refused and
 * the start would fail, so it waits for the status; what is still refused leads to the page that is allowed instead.
 */
async function passMinorMode(url: string): Promise<string> {
  if (isRouteAllowedInMinorMode(url)) return url
  if (hasConsumerSession()) {
    await Promise.race([refreshMinorModeStatus(), new Promise((resolve) => setTimeout(resolve, STATUS_LIMIT_MS))])
    if (isRouteAllowedInMinorMode(url)) return url
  }
  const instead = minorModeRedirect(url) ?? STARTUP_HOME_ROUTE
  return isRouteAllowedInMinorMode(instead) ? instead : `/${SIGN_IN_ROUTE}`
}

function prefetchFeed(url: string, reason: FirstPageTarget['reason']): void {
  const opensWelcome = reason === 'app-startup'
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
