import { routeFromLocation } from '@/lib/routes/deep-link'
import { parseLoginRedirect } from '@/lib/routes/login-redirect'
import { isPageRoute } from '@/lib/routes/page-routes'
import { routePathOf } from '@/lib/routes/root-tabs'
import { readWebLocation } from '@/platform/launch'
import { isReloaded } from '@/platform/page-host'

export const STARTUP_HOME_ROUTE = '/pages/consume/home'
export const APP_STARTUP_ROUTE = '/pages/auth/app-startup'

/** Guests and viewers work on these in a phone's browser, which reloads a page after the camera or another app was used. */
const RELOADED_WEB_PAGES =
  /^pages\/(h5\/.+|auth\/login|cast\/cast-(accept|upload|complete)|launch\/(conference-lobby|(support-help|watch-reserve)-success))$/

/**
 * The page that stands in for home at this start. In a browser the address may name any page of the app, so that each
 * can be reloaded and typed in; a phone's own shell has no address. Guests of the web build come by links, which open
 * only what is meant for them; what they have opened from there can be reloaded, too.
 */
export function homeTarget({ isGuest }: { isGuest: boolean }): string {
  const location = readWebLocation()
  const named = location && routeFromLocation(location)
  // Somebody has signed in in another window since this one asked for it.
  const url = (!isGuest && named && parseLoginRedirect(named)?.redirectPath) || named
  const route = routePathOf(url)
  if (!url || !isPageRoute(route) || `/${route}` === STARTUP_HOME_ROUTE) return STARTUP_HOME_ROUTE
  return __PHONE__ || !isGuest || isReloaded || RELOADED_WEB_PAGES.test(route) ? url : STARTUP_HOME_ROUTE
}
