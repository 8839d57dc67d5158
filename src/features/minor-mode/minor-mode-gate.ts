/*
 * Decides which pages may open in minor mode and where links to a video lead instead. Both
 * functions look at the shared mode state and at whether somebody is signed in.
 */
import { getConsumerLoginIdentity } from '@/features/account/login-identity'
import { parseQuery, withQuery } from '@/lib/query'
import { minorModeBlock, minorModeEnabled } from './minor-mode-state'

const SIGN_IN_PAGE = '/pages/auth/login'
const PLAYER = '/pages/consume/player'
const PAGES_WITH_A_VIDEO = new Set(['/pages/consume/drama-detail', '/pages/h5/share-page'])

export const MINOR_MODE_ALLOWED_ROUTES: ReadonlySet<string> = new Set([
  '/pages/consume/home',
  PLAYER,
  '/pages/me/settings',
  '/pages/me/settings-teen-mode',
  '/pages/me/settings-teen-enable',
  '/pages/me/help-feedback',
  '/pages/me/help-faq-detail',
  '/pages/me/help-feedback-success',
  '/pages/social/message-service-list',
  '/pages/social/message-system-detail',
  '/pages/me/support-tickets',
  '/pages/me/support-ticket-detail',
  '/pages/me/settings-privacy-brief',
  '/pages/me/privacy-policy',
  '/pages/me/user-agreement',
  '/pages/me/legal-consent',
  '/pages/me/settings-info-collect',
  '/pages/me/settings-font-size',
  '/pages/me/settings-clear-cache',
  '/pages/me/settings-about',
])

/** Until the first status has arrived, a signed-in user counts as being in minor mode. */
export function isRouteAllowedInMinorMode(url: string): boolean {
  if (!minorModeEnabled.value && minorModeBlock.value !== 'verify') return true
  // Drops query and fragment and merges leading slashes: `//pages/me/settings?a=1` becomes
  // `/pages/me/settings`.
  const path = url.replace(/[?#].*$/s, '').replace(/^\/+/, '/')
  // While the device is locked and nobody is signed in, only the sign-in page opens.
  return getConsumerLoginIdentity() ? MINOR_MODE_ALLOWED_ROUTES.has(path) : path === SIGN_IN_PAGE
}

/** A page about a video leads to the plain player instead. */
export function minorModeRedirect(url: string): string | undefined {
  if (!minorModeEnabled.value || !getConsumerLoginIdentity()) return undefined
  const queryStart = url.indexOf('?')
  // Without a question mark the index is -1 and the slice loses its last character, so nothing
  // matches; such a link names no video anyway.
  if (!PAGES_WITH_A_VIDEO.has(url.slice(0, queryStart))) return undefined
  const { releaseId, id, t } = parseQuery(url.slice(queryStart))
  // `releaseId` wins over `id`; with neither there is no redirect.
  const target = releaseId || id
  return target ? withQuery(PLAYER, { releaseId: target, t }) : undefined
}
