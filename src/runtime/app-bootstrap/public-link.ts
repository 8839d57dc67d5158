import { parseRouteAsLink, routeFromLocation } from '@/lib/routes/deep-link'
import { readWebLocation } from '@/platform/launch'

/**
 * What people share with those who may have no account opens before it is known who is signed in. A link may open more, but
 * those pages ask only once: for the seat at a premiere, for instance, or the words that somebody has begun to write.
 */
const SHARED_SCREENS = (
  'share-page premiere-live-share h5-accept app-download cast-accept user-profile drama-detail ' +
  'premiere-drama-detail launch-watch-reserve-h5 support-h5 conference-premiere-poster'
).split(' ')

/** The page that a browser was opened with, when a link may open it for everybody. Home is no such page. */
export function readPublicLink(): { route: string; isShared: boolean } | null {
  const location = __PHONE__ ? undefined : readWebLocation()
  const route = location && routeFromLocation(location)
  const link = route ? parseRouteAsLink(route, Date.now()) : undefined
  if (!route || !link?.ok || link.intent.requiresAuth || link.intent.screenId === 'home') return null
  return { route, isShared: SHARED_SCREENS.includes(link.intent.screenId) }
}
