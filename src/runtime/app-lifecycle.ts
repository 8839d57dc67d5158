import { hasPendingAccountClosure } from '@/api/consumer-auth'
import { accountConnections } from '@/features/account/account-connections'
import { hasConsumerSession } from '@/features/account/session-guard'
import { getStartupGate } from '@/features/consume/home/startup-gate'
import { routePerf } from '@/features/consume/home/route-performance'
import { emitAppVisibility } from '@/platform/app-visibility'
import { startTimer } from '@/platform/clock'
import { hideNativeTabBar } from '@/platform/native-tab-bar'
import { afterFirstPicture, expectFirstPicture } from '@/platform/first-picture'
import { finishHostStart, relaunchPage, topPage, type AppHooks } from '@/platform/page-host'
import { setPermissionForeground } from '@/platform/permissions'
import { getLaunchRunner, listenNativeNewIntent, nativeLinkQueue, openWaitingLink, welcomeBack } from './app-bootstrap'
import { START_LIMIT_MS } from './app-bootstrap/first-navigation'
import { APP_STARTUP_ROUTE, STARTUP_HOME_ROUTE } from './app-bootstrap/home-target'
import { isConsentReady } from './app-bootstrap/navigate-first'
import { getSplashCloser } from './app-bootstrap/splash-closer'
import { runLaunchOverride } from './launch-override'
import { neighbours } from './neighbours'
import { expectPageTable } from './page-components'
import { pausePromoUploads, restorePromoUploads } from './promo-upload-lifecycle'
import { sessionRecovery } from './session-recovery'
import { watchSessionInvalidation } from './session-invalidation'

const BADGE_INTERVAL_MS = 30_000
const UPDATE_CHECK_DELAY_MS = 2000
/** How long all that isn't needed at first waits for the feed's video, or for the pictures of another first page. */
const VIDEO_LIMIT_MS = 3000
const PAGE_LIMIT_MS = 500

let hasStarted = false
let badgeTimer: ReturnType<typeof setInterval> | undefined

/** What the app does when it is launched, comes to the foreground and leaves it. The order of the steps matters. */
export const appHooks: AppHooks = {
  async launch() {
    getSplashCloser().armWatchdog()
    routePerf.markAppLaunch()
    hideNativeTabBar()
    watchSessionInvalidation()
    listenNativeNewIntent()
    sessionRecovery.start(resumeForUser)
    afterFirstPicture(expectPageTable)
    afterFirstPicture(() => void import('./between-pages').catch(() => undefined))
    const override = runLaunchOverride()
    if (override) return override.then(finishHostStart)
    await openFirstPage()
    expectFirstPicture(`/${topPage()?.route}` === STARTUP_HOME_ROUTE ? VIDEO_LIMIT_MS : PAGE_LIMIT_MS)
    startBackgroundWork()
  },

  show() {
    setForeground(true)
    listenNativeNewIntent()
    nativeLinkQueue?.resume()
    showInboxBadge()
    neighbours.checkLegalConsent?.()
    void startVoiceOutbox()
    emitAppVisibility('visible')
    hideNativeTabBar()
    void sessionRecovery.retry()
    if (!hasConsumerSession()) return
    neighbours.settlePendingApplePurchases?.()
    void restorePromoUploads()
  },

  hide() {
    setForeground(false)
    hideInboxBadge()
    neighbours.voiceOutbox?.stop()
    emitAppVisibility('hidden')
    void pausePromoUploads()
  },
}

async function openFirstPage(): Promise<void> {
  const gate = getStartupGate()
  gate.begin()
  const stopWaiting = startTimer(finishHostStart, START_LIMIT_MS)
  try {
    await getLaunchRunner().run()
  } catch {
    // The app stays on the page that the host shows, and the splash's watchdog uncovers it.
  } finally {
    stopWaiting()
    gate.finish()
    finishHostStart()
  }
}

/** The start had to go on without knowing who is signed in; what it left out is done now. */
function resumeForUser(): void {
  if (hasPendingAccountClosure()) return leadToClosure()
  void welcomeBack()
  void openWaitingLink().catch(() => undefined)
  neighbours.checkLegalConsent?.()
  void startVoiceOutbox()
  neighbours.settlePendingApplePurchases?.()
  void restorePromoUploads()
}

/** The closure would have been the first page. If another one is open by now, the next page of one's own leads there. */
function leadToClosure(): void {
  if (`/${topPage()?.route}` === APP_STARTUP_ROUTE) void relaunchPage('/pages/me/account-closure')
}

function startBackgroundWork(): void {
  nativeLinkQueue?.ready()
  neighbours.checkLegalConsent?.()
  hasStarted = true
  if (hasConsumerSession()) {
    neighbours.settlePendingApplePurchases?.()
    // When the app was first shown, nobody knew yet who is signed in.
    void restorePromoUploads()
  }
  if (isConsentReady()) neighbours.voiceOutbox?.runArchiveWorker()
  setTimeout(() => neighbours.checkForUpdate?.(), UPDATE_CHECK_DELAY_MS)
}

function setForeground(isForeground: boolean): void {
  neighbours.setPaymentWaitForeground?.(isForeground)
  neighbours.welcomeReward?.setForeground(isForeground)
  setPermissionForeground(isForeground)
}

function showInboxBadge(): void {
  const badge = neighbours.inboxBadge
  badge?.startSync()
  badge?.setVisible(true)
  badge?.refresh(true)
  badgeTimer ??= setInterval(() => neighbours.inboxBadge?.refresh(false), BADGE_INTERVAL_MS)
}

function hideInboxBadge(): void {
  neighbours.inboxBadge?.setVisible(false)
  clearInterval(badgeTimer)
  badgeTimer = undefined
}

/** Asking for consent may open a page, so it has to wait until the start has opened its own. */
async function startVoiceOutbox(): Promise<void> {
  const mayAsk = hasStarted && hasConsumerSession()
  const isReady = isConsentReady() || (mayAsk && (await accountConnections.aiConsent?.ensure({ isAwaited: false })))
  if (isReady) neighbours.voiceOutbox?.start()
}
