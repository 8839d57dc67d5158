import { pageNavigator } from './host'

/** After a reload nothing but the browser knows the page below. False when there is none. */
export function goBackInBrowser(): boolean {
  const [page, ...above] = pageNavigator.stack()
  const isReloaded = above.length === 0 && page !== undefined && page.entryNumber > 0
  if (isReloaded) window.history.back()
  return isReloaded
}
