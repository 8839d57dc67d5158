import { parseRouteAsLink, routeFromLocation } from '@/lib/routes/deep-link'
import { readWebLocation } from '@/platform/launch'
import { STARTUP_HOME_ROUTE } from './home-target'

/**
 * The page that a browser was opened with, when a link may open it for everybody. It doesn't wait until it is known who is
 * signed in. Home does, since its films are chosen for them.
 */
export function readPublicLink(): string | null {
  const location = __PHONE__ ? undefined : readWebLocation()
  const route = location && routeFromLocation(location)
  const link = route ? parseRouteAsLink(route, Date.now()) : undefined
  const isPublic = link?.ok && !link.intent.requiresAuth && `/${link.intent.routePath}` !== STARTUP_HOME_ROUTE
  return route && isPublic ? route : null
}
