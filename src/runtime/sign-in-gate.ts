import { awaitedAccount } from '@/features/account/awaited-account'
import { hasConsumerSession } from '@/features/account/session-guard'
import { refreshMinorModeStatus } from '@/features/minor-mode/minor-mode-status'
import { pause } from '@/lib/pause'
import { parseLoginRedirect } from '@/lib/routes/login-redirect'
import { resolveRootTabRoute, routePathOf } from '@/lib/routes/root-tabs'
import { showToast } from '@/platform/messages'
import { readNetworkType } from '@/platform/network'
import {
  addNavigationInterceptor,
  addPageHooks,
  goBackOrSwitchTab,
  repeatNavigation,
  topPage,
  type NavigationCall,
} from '@/platform/page-host'
import { sessionRecovery, SIGN_IN_AFTER_MS } from './session-recovery'
import { captureWhereabouts } from './whereabouts'

const SIGN_IN_ROUTE = 'pages/auth/login'
const QUICK_MS = 300
/** Who is offered the sign-in because a session takes long has waited already. */
const SHORT_WAIT_MS = 800

type OpenCall = Exclude<NavigationCall, { kind: 'back' }>

let isLetThrough = false
/** Tells of the newest call that waits here whether its user still waits, too. */
let isAwaited: (() => boolean) | undefined

/** For who has just asked whose session it is: asking once more would only cost time. */
export function passSignInGate<Outcome>(open: () => Outcome): Outcome {
  isLetThrough = true
  try {
    return open()
  } finally {
    isLetThrough = false
  }
}

/** Nobody is asked to sign in whose session is only waiting for the connection. */
export function installSignInGate(): () => void {
  async function recover(call: OpenCall): Promise<void> {
    const isStillThere = captureWhereabouts()
    const isWanted = (): boolean => isAwaited === isStillThere && isStillThere()
    isAwaited = isStillThere
    const timer = setTimeout(
      () => (withdraw = showToast({ text: '正在恢复登录…', durationMs: SIGN_IN_AFTER_MS })),
      QUICK_MS,
    )
    let withdraw = (): void => undefined
    const waitMs = awaitedAccount.isLate ? SHORT_WAIT_MS : SIGN_IN_AFTER_MS
    await Promise.race([sessionRecovery.restore(), pause(waitMs)])
    clearTimeout(timer)
    withdraw()
    const isOffline = !hasConsumerSession() && (await readNetworkType()) === 'none'
    if (isWanted() && hasConsumerSession()) await leadOn(call, isWanted)
    else if (isWanted() && isOffline) stayOffline(call)
    else if (isWanted()) void passSignInGate(() => repeatNavigation(call))
    if (isAwaited === isStillThere) isAwaited = undefined
  }

  let isFormForGuest = false
  const removeHooks = addPageHooks({
    ready({ route }) {
      // Their session came back while the form was loading.
      if (route === SIGN_IN_ROUTE && isFormForGuest && hasConsumerSession()) leaveSignInForm()
    },
  })
  const removeInterceptor = addNavigationInterceptor((call) => {
    if (call.kind === 'back' || routePathOf(call.url) !== SIGN_IN_ROUTE) return 'pass'
    // Whose session has just ended is told so, even if somebody else has signed in in another window.
    const isExpired = parseLoginRedirect(call.url)?.expired === true
    isFormForGuest = !isExpired && !hasConsumerSession()
    if (isExpired || isLetThrough) return 'pass'
    if (!awaitedAccount.isAwaited && !sessionRecovery.isWorthAsking()) return 'pass'
    void recover(call)
    return 'refuse'
  })
  return () => {
    removeHooks()
    removeInterceptor()
  }
}

/** Without a network nobody can sign in. A page that shows nothing to guests closes again. */
function stayOffline({ url, kind }: OpenCall): void {
  showToast({ text: '网络异常，请检查网络后重试' })
  const { redirectPath } = parseLoginRedirect(url) ?? {}
  const isEmpty = kind !== 'navigate' && routePathOf(redirectPath) === topPage()?.route
  if (isEmpty) void goBackOrSwitchTab(resolveRootTabRoute(redirectPath))
}

/** Somebody is at the form, or on the way there. A link that has waited opens as after a sign-in then. */
export const isAtSignIn = (): boolean => topPage()?.route === SIGN_IN_ROUTE || isAwaited?.() === true

/** For somebody who is known again while the form already asks them to sign in. */
export function leaveSignInForm(): void {
  const page = topPage()
  if (page?.route === SIGN_IN_ROUTE) void leadOn({ kind: 'redirect', url: `/${page.fullPath}` }, captureWhereabouts())
}

async function leadOn(call: OpenCall, isStillThere: () => boolean): Promise<void> {
  await refreshMinorModeStatus()
  const { navigateKnownAgain } = await import('@/features/account/sign-in/navigate-after-sign-in')
  if (isStillThere()) await navigateKnownAgain(call)
}
