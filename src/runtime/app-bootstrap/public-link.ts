import { parseRouteAsLink, routeFromLocation } from '@/lib/routes/deep-link'
import { PUBLIC_PATHS } from '@/lib/routes/public-pages'
import { readWebLocation } from '@/platform/launch'

/** The page that a browser was opened with, when a link may open it for everybody. Home is no such page. */
export function readPublicLink(): { route: string; isShared: boolean } | null {
  const location = __PHONE__ ? undefined : readWebLocation()
  const route = location && routeFromLocation(location)
  const link = route ? parseRouteAsLink(route, Date.now()) : undefined
  if (!route || !link?.ok || link.intent.requiresAuth || link.intent.screenId === 'home') return null
  return { route, isShared: PUBLIC_PATHS.get(`/${link.intent.routePath}`)?.opens === 'at-once' }
}
