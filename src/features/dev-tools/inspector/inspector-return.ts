import { h } from 'vue'
import { getConsumerSession } from '@/api/consumer-auth'
import { showToast } from '@/platform/messages'
import { overPages } from '@/platform/over-pages'
import { addPageHooks, goBack, pageStack, relaunchPage, topPage, type NavigationOutcome } from '@/platform/page-host'
import { readWindowInfo } from '@/platform/system-info'
import InspectorReturnButton from './InspectorReturnButton.vue'
import { currentTesterId, INSPECTOR_ROUTE, LAB_ROUTE } from './tester'

const PLAYER_ROUTE = 'pages/consume/player'
const BUTTON_WIDTH_PX = 100

interface ArmedReturn {
  /** The way back belongs to the tester who opened a page, and to nobody after them. */
  readonly testerId: string
  isReturning: boolean
  stop(): void
}

let armed: ArmedReturn | undefined

/** From the next page on, a button leads back to the inspector. Call the result when there is no next page. */
export function armInspectorReturn(): () => void {
  clearInspectorReturn()
  const testerId = currentTesterId()
  if (!testerId) return () => undefined
  const stopFollowingPages = addPageHooks({ show: refreshInspectorReturnButton, ready: refreshInspectorReturnButton })
  const stopFollowingSession = getConsumerSession().subscribe(endForOthers)
  const own: ArmedReturn = {
    testerId,
    isReturning: false,
    stop() {
      stopFollowingPages()
      stopFollowingSession()
    },
  }
  armed = own
  return () => {
    if (armed === own) clearInspectorReturn()
  }
}

export function clearInspectorReturn(): void {
  armed?.stop()
  armed = undefined
  overPages.value = undefined
}

function endForOthers(): void {
  if (armed && armed.testerId !== currentTesterId()) clearInspectorReturn()
}

function refreshInspectorReturnButton(): void {
  endForOthers()
  const route = topPage()?.route
  if (route === INSPECTOR_ROUTE) clearInspectorReturn()
  // The lab fills the whole screen, and leads back by itself.
  else if (route === LAB_ROUTE) overPages.value = undefined
  else if (armed && !overPages.value) showButton(placeOn(route))
}

/** Once the button is there it keeps its place on all pages. */
function showButton(place: { topPx: number; leftPx: number }): void {
  overPages.value = () => h(InspectorReturnButton, { ...place, onReturn: returnToInspector })
}

/** Below the header of most pages, whose buttons stay free. The player has its own further down. */
function placeOn(route: string | undefined): { topPx: number; leftPx: number } {
  const { statusBarHeight = 0, windowWidth } = readWindowInfo()
  return {
    topPx: route === PLAYER_ROUTE ? statusBarHeight + 8 : Math.max(100, statusBarHeight + 72),
    leftPx: Math.max(0, windowWidth - BUTTON_WIDTH_PX),
  }
}

async function returnToInspector(): Promise<void> {
  endForOthers()
  const current = armed
  if (!current || current.isReturning) return
  current.isReturning = true
  const outcome = await openInspectorAgain()
  // After signing out on the way there is nowhere to return to.
  if (outcome.ok || current !== armed) return
  current.isReturning = false
  showToast({ text: '返回目录失败，请重试' })
}

function openInspectorAgain(): Promise<NavigationOutcome> {
  const pages = pageStack()
  const place = pages.findIndex(({ route }) => route === INSPECTOR_ROUTE)
  const pagesAbove = pages.length - place - 1
  return place >= 0 && pagesAbove > 0 ? goBack(pagesAbove) : relaunchPage(`/${INSPECTOR_ROUTE}`)
}
