import { sanitizeInternalRedirect } from '@/lib/internal-redirect'
import { AUTH_ALLOWED_PREFIXES } from '@/lib/routes/post-sign-in-routes'

export const LOGIN_SUCCESS_HOME = '/pages/consume/home'
export const AUTH_HOME = '/pages/me/mine-home'

/** The page to open after a sign-in; home when the wanted one is not among those that it may lead to. */
export function resolveAuthRedirect(address: string | null | undefined): string {
  return sanitizeInternalRedirect(address, { allowedPrefixes: AUTH_ALLOWED_PREFIXES, fallback: LOGIN_SUCCESS_HOME })
}
