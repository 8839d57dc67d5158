import { getConsumerSession, hasPendingAccountClosure } from '@/api/consumer-auth'
import { getAccountState } from '@/features/account/account-state'
import { restoreLoginIdentity } from '@/features/account/session-guard'
import { isSigningOut } from '@/features/account/sign-out-flag'
import { currentRouteForRedirect, loginUrlWithRedirect } from '@/lib/routes/login-redirect'
import { hideToast } from '@/platform/messages'
import { relaunchPage, switchTab, topPage } from '@/platform/page-host'
import { pausePromoUploads } from './promo-upload-lifecycle'

let isWatching = false

export function watchSessionInvalidation(): void {
  if (!isWatching) leadOnFromEndedSessions()
  isWatching = true
}

/**
 * A session that ends by itself leads to the sign-in page, and from there back to the page that was open. Gives the call
 * that stops it.
 */
export function leadOnFromEndedSessions(): () => void {
  const session = getConsumerSession()
  let wasHeld = Boolean(session.getAccessToken())
  return session.subscribe((event) => {
    const hasEnded = event.type === 'session_invalidated' && wasHeld
    const isHeld = event.type === 'session_updated' && Boolean(session.getAccessToken())
    // A browser's window may take over the session of another one with any request, also after its own has ended quietly.
    if (isHeld) restoreLoginIdentity()
    wasHeld = isHeld
    if (!hasEnded) return
    // The next person reads nothing that was told to this one.
    hideToast()
    void leaveForSignIn()
  })
}

async function leaveForSignIn(): Promise<void> {
  // Somebody who signs out is led on by the page where they did it.
  const isOwnWish = isSigningOut()
  getAccountState().expire()
  const page = topPage()
  const route = page?.route ?? ''
  // Whoever has just signed in to an account that is being closed has nothing more to do there.
  if (route.includes('pages/auth/login') && !hasPendingAccountClosure()) return
  const redirect = currentRouteForRedirect(page)
  await pausePromoUploads()
  const hasSignedInAgain = Boolean(getConsumerSession().getAccessToken())
  if (isOwnWish || hasSignedInAgain || route === 'pages/trailer/promo-creation') return
  if (hasPendingAccountClosure()) await relaunchPage('/pages/me/account-closure')
  else if (route === 'pages/auth/ai-consent') await switchTab('/pages/consume/home')
  else await relaunchPage(loginUrlWithRedirect(redirect, { expired: true }))
}
