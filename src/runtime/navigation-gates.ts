import { accountConnections } from '@/features/account/account-connections'
import { isRouteAllowedInMinorMode, minorModeRedirect } from '@/features/minor-mode/minor-mode-gate'
import { minorModeBlock, minorModeViewingBlock } from '@/features/minor-mode/minor-mode-state'
import { refreshMinorModeStatus } from '@/features/minor-mode/minor-mode-status'
import { isAiConsentRoute } from '@/lib/routes/login-redirect'
import { cancelOpenModal } from '@/platform/messages'
import { addNavigationInterceptor, repeatNavigation, type NavigationCall } from '@/platform/page-host'
import { consumePermissionBackPress } from '@/platform/permission-notice'
import { captureWhereabouts } from './whereabouts'

/**
 * The user's way back first answers what lies above the page: an open question, then a permission notice. Gives the
 * remover.
 */
export function installBackGate(): () => void {
  return addNavigationInterceptor((call) => {
    const isUsersBack = call.kind === 'back' && call.origin === 'user'
    return isUsersBack && (cancelOpenModal() || consumePermissionBackPress()) ? 'refuse' : 'pass'
  })
}

/** An AI page waits for the user's consent; the same call is made again once it has been given. */
export function installAiConsentGate(): void {
  const consent = accountConnections.aiConsent
  if (!consent?.isRequired()) return
  addNavigationInterceptor((call) => {
    if (call.kind === 'back' || !consent.hasScope() || !isAiConsentRoute(call.url) || consent.isReady()) return 'pass'
    void askAndRepeat(call)
    return 'refuse'
  })

  async function askAndRepeat(call: Exclude<NavigationCall, { kind: 'back' }>): Promise<void> {
    if (await consent?.ensure({ returnUrl: call.url, isWanted: captureWhereabouts() })) await repeatNavigation(call)
  }
}

/** Minor mode lets a route pass, maps it to the player, or refuses it. Gives the remover. */
export function installMinorModeGate(): () => void {
  return addNavigationInterceptor((call) => {
    if (call.kind === 'back' || isRouteAllowedInMinorMode(call.url)) return 'pass'
    const url = minorModeRedirect(call.url)
    if (url) return { url }
    // A guest has just become known, and the server is being asked what they may open.
    if (minorModeBlock.value === 'verify' && !minorModeViewingBlock.value) void repeatOnceKnown(call)
    return 'refuse'
  })
}

async function repeatOnceKnown(call: NavigationCall): Promise<void> {
  const isStillThere = captureWhereabouts()
  await refreshMinorModeStatus()
  if (isStillThere() && !minorModeBlock.value) await repeatNavigation(call)
}
