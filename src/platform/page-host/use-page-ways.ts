import { showToast, type ToastOptions } from '@/platform/messages'
import type { QueryRecord } from '@/lib/query'
import { pageEvents, pageNavigator } from './host'
import { goBack, isPageComing, openPage, redirectPage, topPage } from './navigation'
import type { NavigationOutcome, PageMotion, PageRecord } from './page-types'
import { usePage } from './use-page'

const HAS_GONE_ON: NavigationOutcome = { ok: false, reason: 'cancelled' }

export type PageWays = ReturnType<typeof waysOf>

/**
 * For all that a page does after it has waited. Its user may have gone on meanwhile, and isn't disturbed there: then it opens
 * nothing, says nothing, and closes unseen. Call it in the page's setup.
 */
export const usePageWays = (): PageWays => waysOf(usePage())

/** The same for code that no page sets up. Call it at the tap, before you wait. */
export const waysFromHere = (): PageWays => waysOf(topPage())

function waysOf(page: PageRecord | undefined) {
  const isTop = (): boolean => topPage()?.id === page?.id
  /** Somebody who has asked for another page has gone on, although its code is still on its way. */
  const isHere = (): boolean => isTop() && !isPageComing()

  return {
    isHere,

    open: async (path: string, query?: QueryRecord, motion?: PageMotion): Promise<NavigationOutcome> =>
      isHere() ? openPage(path, query, motion) : HAS_GONE_ON,

    replace: async (path: string, query?: QueryRecord): Promise<NavigationOutcome> =>
      isHere() ? redirectPage(page, path, query) : HAS_GONE_ON,

    /** `leave` is the page's own way out, where that isn't simply the page below. */
    async close(leave: () => Promise<NavigationOutcome> = goBack): Promise<NavigationOutcome> {
      if (isHere() || !page) return leave()
      const outcome = await pageNavigator.closeBelow(page)
      if (outcome.ok) return outcome
      // The other page hasn't come.
      if (isTop()) return leave()
      // Nothing lies below this page. Whoever comes back to it is led on.
      const stop = pageEvents.on(page, 'show', () => {
        stop()
        void leave()
      })
      return outcome
    },

    /** What somebody has begun, and believes done, tells its failures with `tellFailure` (`features/account`). */
    toast(toast: ToastOptions): void {
      if (isHere()) showToast(toast)
    },
  }
}
