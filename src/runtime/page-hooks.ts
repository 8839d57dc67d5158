import { watch } from 'vue'
import { getStartupGate } from '@/features/consume/home/startup-gate'
import { isRouteAllowedInMinorMode, minorModeRedirect } from '@/features/minor-mode/minor-mode-gate'
import { minorModeStatus } from '@/features/minor-mode/minor-mode-state'
import { refreshMinorModeStatus } from '@/features/minor-mode/minor-mode-status'
import { withQuery } from '@/lib/query'
import { applyAppFontSize } from '@/platform/app-font-runtime'
import { cancelPageQuestion } from '@/platform/messages'
import { addPageHooks, relaunchPage, switchTab, topPage, type PageRecord } from '@/platform/page-host'
import { neighbours } from './neighbours'
import { isAtSignIn } from './sign-in-gate'

const HOME = '/pages/consume/home'

/** What happens on every page of the app, before the page's own hooks. Gives the remover. */
export function installSharedPageHooks(): () => void {
  const gate = getStartupGate()
  let shownPage: PageRecord | undefined

  /** A quick tap before may have led on while the question came. Whoever only leaves the app finds it again. */
  function cancelQuestionOf(page: PageRecord): void {
    if (page === shownPage && page !== topPage()) cancelPageQuestion()
  }

  const stopFollowing = watch(() => minorModeStatus.value?.enabled, followMinorMode)
  const removeHooks = addPageHooks({
    load: () => applyAppFontSize(),
    show(page) {
      shownPage = page
      applyAppFontSize()
      void recheckMinorMode(page)
      if (isRouteAllowedInMinorMode(`/${page.route}`)) neighbours.welcomeReward?.pageShow(page)
    },
    ready(page) {
      applyAppFontSize()
      gate.pageReady(page.route, page)
      neighbours.welcomeReward?.pageReady(page)
    },
    hide(page) {
      cancelQuestionOf(page)
      neighbours.welcomeReward?.pageHide(page)
    },
    unload(page) {
      cancelQuestionOf(page)
      gate.pageUnloaded(page.route, page)
      neighbours.welcomeReward?.pageHide(page)
    },
  })
  return () => {
    stopFollowing()
    removeHooks()
  }
}

/**
 * Minor mode may have been switched on elsewhere while the page was hidden. During the start the first page is the
 * bootstrap's business: a locked device would otherwise open the sign-in page before the session is restored.
 */
async function recheckMinorMode(page: PageRecord): Promise<void> {
  await getStartupGate().whenFinished()
  // Not before: of who has become known meanwhile it would have read nothing, and they would be sent home.
  await refreshMinorModeStatus()
  if (topPage()?.route === page.route) await leaveForbiddenPage()
}

/** The page stands already when a child's session comes late, or their mode is switched on elsewhere. */
async function followMinorMode(isOn?: boolean): Promise<void> {
  if (!isOn) return
  await getStartupGate().whenFinished()
  // The sign-in leads on by itself.
  if (!isAtSignIn()) await leaveForbiddenPage()
}

async function leaveForbiddenPage(): Promise<void> {
  const top = topPage()
  if (!top || isRouteAllowedInMinorMode(`/${top.route}`)) return
  const redirect = minorModeRedirect(withQuery(`/${top.route}`, top.options))
  if (redirect) await relaunchPage(redirect)
  else if (isRouteAllowedInMinorMode(HOME)) await switchTab(HOME)
  // The start may ask for the sign-in already, and then it also knows what follows.
  else if (!isAtSignIn()) await relaunchPage('/pages/auth/login')
}
