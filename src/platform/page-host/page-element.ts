import { appFrame } from '../frame'
import type { PageRecord } from './page-types'

/** The element that a page is drawn in. Code that looks something up starts here: other pages are in the document too. */
export function pageElement(page: PageRecord): HTMLElement | null {
  return appFrame()?.querySelector<HTMLElement>(`[data-page="${page.id}"]`) ?? null
}
