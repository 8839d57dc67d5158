import { sanitizeInternalRedirect } from '@/lib/internal-redirect'
import { AUTH_ALLOWED_PREFIXES } from '@/lib/routes/post-sign-in-routes'

export const LOGIN_SUCCESS_HOME = '/pages/consume/home'
export const AUTH_HOME = '/pages/me/mine-home'

/** A friend's link has led here, and what it offers needs a sign-in. */
const SHARED_PAGES = ['/pages/consume/promo-video-detail', '/pages/cast/cast-accept']

/** The page to open after a sign-in; home when the wanted one is not among those that it may lead to. */
export function resolveAuthRedirect(address: string | null | undefined): string {
  const allowedPrefixes = [...AUTH_ALLOWED_PREFIXES, ...SHARED_PAGES]
  return sanitizeInternalRedirect(address, { allowedPrefixes, fallback: LOGIN_SUCCESS_HOME })
}
