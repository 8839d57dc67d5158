import { shellModule } from './shell'

/** The phone may put its own tab bar back while it opens a page, so it is told more than once. */
const REPEAT_DELAYS_MS = [0, 120]

/** The app draws its own tab bar. */
export function hideNativeTabBar(): void {
  const tabBar = shellModule('tabBar')
  if (!tabBar) return
  const hide = (): void => {
    try {
      tabBar.hide()
    } catch {
      // A phone that shows no tab bar at this moment refuses.
    }
  }
  hide()
  for (const delayMs of REPEAT_DELAYS_MS) setTimeout(hide, delayMs)
}
