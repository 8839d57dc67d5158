import { isPageComing, topPage, type NavigationOutcome, type PageRecord } from '@/platform/page-host'
import { APP_STARTUP_ROUTE, STARTUP_HOME_ROUTE } from './app-bootstrap/home-target'

/** The page that the start, or a link, has led to. */
let ledTo: PageRecord | undefined

export const noteLedHere = (): void => void (ledTo = topPage())

let isLeading = false

/** For the start and for links: nobody who is led to a page by them has asked for it. */
export async function leadOn(open: () => Promise<NavigationOutcome>): Promise<NavigationOutcome> {
  isLeading = true
  const outcome = await open()
  isLeading = false
  return outcome
}

/**
 * For everything of the app that opens a page after it has waited. The result tells whether its user has gone nowhere by
 * themselves since. The welcome page leads home on its own.
 */
export function captureWhereabouts(): () => boolean {
  const [from, ledBefore] = [topPage(), ledTo]
  const isAt = (place: PageRecord | undefined): boolean => {
    const here = topPage()
    return place?.id === here?.id || (isRoute(place, APP_STARTUP_ROUTE) && isRoute(here, STARTUP_HOME_ROUTE))
  }
  const hasAskedForAnother = (): boolean => isPageComing() && !isLeading
  return () => !hasAskedForAnother() && (isAt(from) || (ledTo !== ledBefore && isAt(ledTo)))
}

const isRoute = (page: PageRecord | undefined, route: string): boolean => `/${page?.route}` === route
