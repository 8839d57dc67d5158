import { accountConnections } from '@/features/account/account-connections'
import { restoreLoginIdentity } from '@/features/account/session-guard'
import { getStartupSeenStore, shouldShowStartup } from '@/features/account/startup-seen'
import { getStartupGate } from '@/features/consume/home/startup-gate'
import { minorModeMarker } from '@/features/minor-mode/minor-mode-state'
import { withQuery } from '@/lib/query'
import { routePathOf } from '@/lib/routes/root-tabs'
import { afterFirstPicture } from '@/platform/first-picture'
import { onNewLink, readLaunchArgument } from '@/platform/launch'
import { showToast } from '@/platform/messages'
import { expectPage } from '@/platform/page-host'
import { APP_STARTUP_ROUTE, homeTarget, STARTUP_HOME_ROUTE } from './app-bootstrap/home-target'
import { createLaunchRunner, type LaunchRunner } from './app-bootstrap/launch-runner'
import { resolveColdLaunch } from './app-bootstrap/launch-source'
import type { BootstrapContext, SessionRestoreOutcome } from './app-bootstrap/launch-types'
import { createNativeLinkQueue } from './app-bootstrap/native-link-queue'
import { navigateFirst, startNextDayRecommendation } from './app-bootstrap/navigate-first'
import { readPublicLink } from './app-bootstrap/public-link'
import { resolveLink, takeWaitingLink } from './app-bootstrap/resolve-link'
import { neighbours } from './neighbours'
import { expectPageTable } from './page-components'
import { SIGN_IN_AFTER_MS, sessionRecovery } from './session-recovery'
import { isAtSignIn, leaveSignInForm } from './sign-in-gate'
import { captureWhereabouts } from './whereabouts'

/** By then it is mostly known who opens a public link. Its page waits no longer. */
const SIGN_IN_LIMIT_MS = 800

/** Decides which page the user sees first and opens it. Links that arrive later run the same sequence. */
export function createBootstrapContext(): BootstrapContext {
  let allowClickReport = (_isAllowed: boolean): void => undefined
  const canReportClick = new Promise<boolean>((resolve) => (allowClickReport = resolve))
  const sessionHome = homeTarget({ isGuest: false })
  const publicLink = readPublicLink()
  let hasLink = true
  /** How long the first page waits to learn who opens it. */
  function findLimitMs(): number | undefined {
    // A device that is marked for minor mode opens nothing to a guest: only the session tells what its owner may watch.
    if (minorModeMarker.value) return undefined
    if (publicLink?.isShared) return SIGN_IN_LIMIT_MS
    // Home is for guests, too. Other links may need a session.
    return __PHONE__ && !hasLink ? SIGN_IN_AFTER_MS : undefined
  }
  return {
    async resolveLaunchSource() {
      const source = resolveColdLaunch(nativeLinkQueue, canReportClick)
      hasLink = source.rawUrl !== null
      // Its page is found while the session is restored.
      if (publicLink) expectPage(`/${routePathOf(publicLink.route)}`)
      else if (source.rawUrl || sessionHome !== STARTUP_HOME_ROUTE) expectPageTable()
      return source
    },
    restoreSession: () => restoreSession(allowClickReport, findLimitMs()),
    resolveLink,
    sessionHome,
    defaultHome: homeTarget({ isGuest: true }),
    appStartup: {
      url: APP_STARTUP_ROUTE,
      shouldShow: async (home) =>
        home === STARTUP_HOME_ROUTE && shouldShowStartup({ lastShownAt: getStartupSeenStore().lastShownAt() }),
    },
    navigateFirst,
  }
}

async function restoreSession(
  allowClickReport: (isAllowed: boolean) => void,
  limitMs?: number,
): Promise<SessionRestoreOutcome> {
  const restoring = sessionRecovery.restore()
  void restoring.then(
    ({ state }) => allowClickReport(state !== 'authenticated' && state !== 'closure_pending'),
    () => allowClickReport(false),
  )
  const outcome = await (limitMs === undefined ? restoring : sessionRecovery.waitFor(restoring, limitMs))
  const { state } = outcome
  if (outcome.state === 'authenticated' && !outcome.hasSignedIn) await welcomeBack()
  return { hasSession: state === 'authenticated', recoveryState: state }
}

/** Nobody waits for what the first page doesn't need. */
export async function welcomeBack(): Promise<void> {
  afterFirstPicture(() => void neighbours.referrals?.finish())
  restoreLoginIdentity()
  leaveSignInForm()
  if (accountConnections.aiConsent?.isReady() ?? true) await startNextDayRecommendation()
}

/** The user of the newest link. One that came after the start moves them wherever they are. */
let isStillThere = (): boolean => true

/** Nobody hands links to a browser's page. */
export const nativeLinkQueue = __PHONE__
  ? createNativeLinkQueue({
      read: readLaunchArgument,
      received(link) {
        isStillThere = getStartupGate().isPending() ? captureWhereabouts() : () => true
        return neighbours.referrals?.beginHandoff(link)
      },
      dispatch: openLink,
      failed: () => void showToast({ text: '暂时无法打开分享内容，请重试' }),
    })
  : undefined

/** A link that was received while the app runs. An older one is still resolved, so that its invitation counts. */
async function openLink(link: string, isLatest: () => boolean, receivedAt: number): Promise<void> {
  const isReceipt = Boolean(neighbours.referrals && link.startsWith(neighbours.referrals.receiptLinkPrefix))
  const context = createBootstrapContext()
  const runner = createLaunchRunner({
    ...context,
    sessionHome: STARTUP_HOME_ROUTE,
    defaultHome: STARTUP_HOME_ROUTE,
    resolveLaunchSource: async () => ({ kind: 'hot', rawUrl: link, receivedAt, isLatest }),
    async navigateFirst(target, kind) {
      const opensHomeOnly = target.reason === 'default-home' || target.reason === 'session-home'
      if (isLatest() && isStillThere() && !(isReceipt && opensHomeOnly)) await navigateFirst(target, kind)
    },
  })
  const result = await runner.run()
  if (!result.ok) throw new Error('native_link_navigation_failed')
}

/** Its page needs a session, which could not be restored when it came. */
export async function openWaitingLink(): Promise<void> {
  const link = isAtSignIn() ? null : takeWaitingLink()
  if (link) await navigateFirst({ url: withQuery(`/${link.routePath}`, link.params), reason: 'intent' }, 'hot')
}

let launchRunner: LaunchRunner | undefined

/** The cold start's runner; there is one for the life of the process. */
export function getLaunchRunner(): LaunchRunner {
  launchRunner ??= createLaunchRunner(createBootstrapContext())
  return launchRunner
}

let isListening = false

export function listenNativeNewIntent(): void {
  if (isListening || !nativeLinkQueue) return
  try {
    isListening = Boolean(onNewLink(nativeLinkQueue.newIntent))
  } catch {
    // The phone may not offer its events yet; the next show tries again.
  }
}
