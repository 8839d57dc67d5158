import { getStartupGate } from '@/features/consume/home/startup-gate'
import { sanitizeCreateEntryLink } from '@/lib/routes/deep-link'
import { isRootTabRoute, routePathOf } from '@/lib/routes/root-tabs'
import { expectPage, isPageComing, relaunchPage, switchTab, topPage } from '@/platform/page-host'
import { sessionRecovery } from '../session-recovery'
import { passSignInGate } from '../sign-in-gate'
import { leadOn, noteLedHere } from '../whereabouts'
import { STARTUP_HOME_ROUTE } from './home-target'
import { readPublicLink } from './public-link'

/**
 * A start that takes longer goes on behind the home tab, which can be used meanwhile. A browser that was opened with a link
 * waits for the linked page, which comes or says that it couldn't.
 */
export const START_LIMIT_MS = readPublicLink() ? 30_000 : 5000

/** A start that takes longer than the splash shows home meanwhile. People who went on from there aren't fetched back. */
export function hasLeftHome(): boolean {
  const route = topPage()?.route
  return route !== undefined && (`/${route}` !== STARTUP_HOME_ROUTE || isPageComing())
}

/**
 * Opens the first page and resolves once it is ready. When the time runs out, the start goes on without it; the page
 * still opens as soon as the phone gets there.
 */
export async function navigateFirstPage(url: string): Promise<void> {
  const time = startTimeLimit()
  try {
    await Promise.race([openAndWait(url), time.limit])
  } finally {
    time.stop()
  }
}

async function openAndWait(url: string): Promise<void> {
  const gate = getStartupGate()
  const route = routePathOf(url)
  expectPage(`/${route}`)
  const wasAtHome = !hasLeftHome()
  await gate.whenFirstPageReady()
  if (wasAtHome && hasLeftHome()) return

  const chatLink = sanitizeCreateEntryLink(url)
  const isTab = !chatLink && isRootTabRoute(url)
  // The page may have moved on to another one by the time the call settles, so the waiting begins before it.
  const ready = gate.whenPageReady(route)
  if (!isTab || topPage()?.route !== route) {
    const open = () => (isTab ? switchTab(`/${route}`) : relaunchPage(chatLink ?? url))
    const hasAnswer = !sessionRecovery.hasLostOneAnswer()
    const outcome = await leadOn(() => (hasAnswer ? passSignInGate(open) : open()))
    // The sign-in gate asks once more, and leads on by itself.
    if (!hasAnswer && !outcome.ok && outcome.reason === 'intercepted') return
    if (!outcome.ok) throw new Error('startup_navigation_failed')
  }
  noteLedHere()
  await ready
}

function startTimeLimit() {
  let timer: ReturnType<typeof setTimeout>
  const limit = new Promise<never>((_, reject) => {
    timer = setTimeout(() => reject(new Error('startup_navigation_timeout')), START_LIMIT_MS)
  })
  return { limit, stop: () => clearTimeout(timer) }
}
