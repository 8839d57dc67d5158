import { hasConsumerSession } from '@/features/account/session-guard'
import { refreshMinorModeStatus } from '@/features/minor-mode/minor-mode-status'
import { parseLoginRedirect } from '@/lib/routes/login-redirect'
import { routePathOf } from '@/lib/routes/root-tabs'
import { showToast } from '@/platform/messages'
import { addNavigationInterceptor, repeatNavigation, topPage, type NavigationCall } from '@/platform/page-host'
import { sessionRecovery } from './session-recovery'

const SIGN_IN_ROUTE = 'pages/auth/login'
/** After this the form opens: people who have waited so long may as well type. */
const LIMIT_MS = 4000
const QUICK_MS = 300

type OpenCall = Exclude<NavigationCall, { kind: 'back' }>

/** Nobody is asked to sign in whose session is only waiting for the connection. */
export function installSignInGate(): () => void {
  let isLetThrough = false

  async function recover(call: OpenCall): Promise<void> {
    const timer = setTimeout(() => (withdraw = showToast({ text: '正在恢复登录…', durationMs: LIMIT_MS })), QUICK_MS)
    let withdraw = (): void => undefined
    await Promise.race([sessionRecovery.restore(), new Promise((resolve) => setTimeout(resolve, LIMIT_MS))])
    clearTimeout(timer)
    withdraw()
    if (hasConsumerSession()) return leadOn(call.url)
    isLetThrough = true
    void repeatNavigation(call)
    isLetThrough = false
  }

  return addNavigationInterceptor((call) => {
    const asks = call.kind !== 'back' && routePathOf(call.url) === SIGN_IN_ROUTE
    // Whose session has just ended is told so, even if somebody else has signed in in another window.
    if (!asks || parseLoginRedirect(call.url)?.expired || isLetThrough || !sessionRecovery.isWorthAsking())
      return 'pass'
    void recover(call)
    return 'refuse'
  })
}

/** For somebody who is known again while the form already asks them to sign in. */
export function leaveSignInForm(): void {
  const page = topPage()
  if (page?.route === SIGN_IN_ROUTE) void leadOn(`/${page.fullPath}`, () => topPage()?.id === page.id)
}

/** As after a sign-in. */
async function leadOn(url: string, isStillThere = () => true): Promise<void> {
  await refreshMinorModeStatus()
  if (!isStillThere()) return
  const { navigateAfterSignIn } = await import('@/features/account/sign-in/navigate-after-sign-in')
  await navigateAfterSignIn(parseLoginRedirect(url)?.redirectPath)
}
