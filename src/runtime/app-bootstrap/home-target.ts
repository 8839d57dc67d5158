import { routeFromLocation } from '@/lib/routes/deep-link'
import { parseLoginRedirect } from '@/lib/routes/login-redirect'
import { isPageRoute } from '@/lib/routes/page-routes'
import { PUBLIC_PATHS } from '@/lib/routes/public-pages'
import { routePathOf } from '@/lib/routes/root-tabs'
import { readWebLocation } from '@/platform/launch'
import { isReloaded } from '@/platform/page-host'

export const STARTUP_HOME_ROUTE = '/pages/consume/home'
export const APP_STARTUP_ROUTE = '/pages/auth/app-startup'

/**
 * Guests and viewers work on these in a phone's browser, which reloads a page after the camera or another app was used. No link leads
 * to them.
 */
const RELOADED_WEB_PAGES = /^pages\/(auth\/login|cast\/cast-(upload|complete)|launch\/support-help-success)$/

/** A guest may open it, also by an address that the app has written and no link may hold. */
const isForGuests = (route: string): boolean =>
  RELOADED_WEB_PAGES.test(route) || (PUBLIC_PATHS.get(`/${route}`)?.opens ?? 'signed-in') !== 'signed-in'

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
  return __PHONE__ || !isGuest || isReloaded || isForGuests(route) ? url : STARTUP_HOME_ROUTE
}
