import { getConsumerSession, hasPendingAccountClosure } from '@/api/consumer-auth'
import {
  currentRouteForRedirect,
  isAiConsentRoute,
  isPublicLegalDocumentRoute,
  loginUrlWithRedirect,
} from '@/lib/routes/login-redirect'
import { showModal, showToast } from '@/platform/messages'
import { openPage, relaunchPage, topPage, waysFromHere } from '@/platform/page-host'
import { accountConnections, type AiConsentConnection } from './account-connections'
import { getAccountState } from './account-state'
import { getConsumerLoginIdentity } from './login-identity'

const CLOSURE_PAGE = '/pages/me/account-closure'
const ME_TAB = '/pages/me/mine-home'

export function hasConsumerSession(): boolean {
  return Boolean(getConsumerSession().getAccessToken())
}

/** Tells the account state who is signed in. Gives false when nobody is. */
export function restoreLoginIdentity(): boolean {
  const identity = getConsumerLoginIdentity()
  if (identity) getAccountState().login(identity.userId)
  return Boolean(identity)
}

/**
 * A page that needs a signed-in user calls this with its own route on load and on show, and shows its content only on
 * true. On false the user is already on the way to the page that helps.
 */
export function requireConsumerSession(route: string): boolean {
  if (hasConsumerSession()) return admitSignedInUser(route)
  if (isPublicLegalDocumentRoute(route)) return true
  if (!hasPendingAccountClosure()) return leaveFor(loginUrlWithRedirect(route, { gate: true }))
  return route === CLOSURE_PAGE || leaveFor(CLOSURE_PAGE)
}

function admitSignedInUser(route: string): boolean {
  restoreLoginIdentity()
  const consent = accountConnections.aiConsent
  if (!consent || !isAiConsentRoute(route) || consent.isReady()) return true
  void askForConsent(consent, route)
  return false
}

async function askForConsent(consent: AiConsentConnection, route: string): Promise<void> {
  if (await consent.ensure({ returnUrl: route, isWanted: waysFromHere().isHere })) await relaunchPage(route)
}

function leaveFor(url: string): false {
  void relaunchPage(url)
  return false
}

export async function navigateToLogin(
  route: string,
  options: { gate?: boolean; expired?: boolean } = {},
): Promise<void> {
  const url = loginUrlWithRedirect(route, options)
  const outcome = await openPage(url)
  if (!outcome.ok && outcome.reason === 'failed') await relaunchPage(url)
}

/** For a guest who has tapped on what only people with an account can do. The sign-in leads back to this page. */
export async function offerSignIn(title: string): Promise<void> {
  const [page, ways] = [topPage(), waysFromHere()]
  const answer = await showModal({ title, confirmText: '去登录' })
  if (answer === 'confirmed' && ways.isHere()) await navigateToLogin(currentRouteForRedirect(page), { gate: true })
}

export async function navigateRequiringSession(route: string): Promise<void> {
  if (hasConsumerSession()) await openPage(route)
  else await navigateToLogin(route, { gate: true })
}

/** "away": they are led to a page that is for them. "unread": nobody knows who they are, as without a network. */
export type CreatorAdmission = 'creator' | 'away' | 'unread'

/** The earnings pages are for creators; everybody else is led to the me tab. */
export async function requireCreatorSession(route: string): Promise<CreatorAdmission> {
  if (!requireConsumerSession(route)) return 'away'
  const { isHere } = waysFromHere()
  const profile = await accountConnections.fetchConsumerProfile?.()
  if (profile?.ok && profile.data.isCreator) return 'creator'
  // The page asks again when they come back to it.
  if (!isHere()) return 'unread'
  if (profile?.ok) {
    leaveFor(ME_TAB)
    return 'away'
  }
  if (profile?.kind === 'missing_token') {
    requireConsumerSession(route)
    return 'away'
  }
  showToast({ text: profile?.message || '暂时无法确认身份' })
  return 'unread'
}
