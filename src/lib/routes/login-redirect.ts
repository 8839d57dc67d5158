import { decodeQueryComponent, withQuery } from '../query'
import { PAGE_ROUTES } from './page-routes'
import { routePathOf } from './root-tabs'

const LOGIN_ROUTE = '/pages/auth/login'
const ME_TAB_ROUTE = '/pages/me/mine-home'

/** Pages that no sign-in leads back to. */
const NEVER_A_REDIRECT: ReadonlySet<string> = new Set([
  'pages/consume/home-ad-carrier',
  'pages/auth/ai-consent',
  'pages/auth/app-startup',
  'pages/me/legal-consent',
  'pages/me/user-agreement',
  'pages/social/sent-friend-requests',
  'pages/_preview/create-chat-preview',
  'pages/_preview/owned-drama-detail-preview',
  'pages/_preview/promo-publication-preview',
  'pages/_preview/story-inbox-cards-preview',
  'pages/debug/stitch-spike',
  'pages/debug/premiere-v3-lab',
])

/** The routes, with a leading slash, that the sign-in page may be given to lead back to. */
export const LOGIN_REDIRECT_ROUTES: ReadonlySet<string> = new Set(
  PAGE_ROUTES.filter((route) => !NEVER_A_REDIRECT.has(route)).map((route) => `/${route}`),
)

export function hasUnsafeRedirectChars(text: string): boolean {
  // eslint-disable-next-line no-control-regex
  return /[\u0000-\u001f\u007f\\#]/.test(text)
}

/** Gives the route unchanged, query included, or null when no sign-in may lead back to it. */
export function sanitizeLoginRedirect(route: unknown): string | null {
  if (typeof route !== 'string' || !/^\/(?!\/)/.test(route) || hasUnsafeRedirectChars(route)) return null
  if (!isDecodable(route)) return null
  return LOGIN_REDIRECT_ROUTES.has(`/${routePathOf(route)}`) ? route : null
}

interface LoginUrlOptions {
  /** The user was sent to sign in because a page needs it. Holds when neither option is given. */
  gate?: boolean
  /** The session has ended. */
  expired?: boolean
}

/** Throws "E_LOGIN_REDIRECT" for a route that no sign-in may lead back to. */
export function loginUrlWithRedirect(
  route: string,
  { expired = false, gate = !expired }: LoginUrlOptions = {},
): string {
  const redirect = sanitizeLoginRedirect(route)
  if (!redirect) throw new Error('E_LOGIN_REDIRECT')
  return withQuery(LOGIN_ROUTE, { gate: gate && '1', expired: expired && '1', redirect })
}

export interface LoginRedirect {
  gate: boolean
  expired: boolean
  redirectPath: string
}

/** Reads the sign-in page's address or its query. Gives null when anything in it is not as this app writes it. */
export function parseLoginRedirect(input: string | Readonly<Record<string, unknown>>): LoginRedirect | null {
  const options = typeof input === 'string' ? readLoginUrl(input) : input
  if (!options || Object.keys(options).some((name) => !LOGIN_OPTIONS.includes(name))) return null
  const { gate, expired, redirect } = options
  const hasOnlyOnes = [gate, expired].every((flag) => flag === undefined || flag === '1')
  if (!hasOnlyOnes || (!gate && !expired) || typeof redirect !== 'string') return null
  const redirectPath = sanitizeLoginRedirect(redirect) ?? sanitizeLoginRedirect(decodeQueryComponent(redirect))
  return redirectPath ? { gate: gate === '1', expired: expired === '1', redirectPath } : null
}

const LOGIN_OPTIONS = ['gate', 'expired', 'redirect']

function readLoginUrl(url: string): Record<string, string> | null {
  const start = `${LOGIN_ROUTE}?`
  if (!url.startsWith(start) || hasUnsafeRedirectChars(url) || !isDecodable(url)) return null
  const pairs = url
    .slice(start.length)
    .split('&')
    .map((piece) => /^([^=]+)=(.*)$/.exec(piece)?.slice(1) ?? ['', ''])
  const options = Object.fromEntries(pairs) as Record<string, string>
  if (Object.keys(options).length < pairs.length) return null
  return options.redirect ? { ...options, redirect: decodeURIComponent(options.redirect) } : options
}

interface OpenedPage {
  readonly route: string
  readonly fullPath: string
  readonly options: Readonly<Record<string, string>>
}

/** The page with its query, in a form that a sign-in can lead back to; the me tab when there is none. */
export function currentRouteForRedirect(page: OpenedPage | undefined): string {
  if (!page?.route) return ME_TAB_ROUTE
  const route = `/${page.route.replace(/^\/+/, '')}`
  const opened = `/${page.fullPath.replace(/^\/+/, '')}`
  if (`/${routePathOf(opened)}` === route && sanitizeLoginRedirect(opened)) return opened
  return sanitizeLoginRedirect(withQuery(route, page.options)) ?? ME_TAB_ROUTE
}

/** Legal documents can be read without signing in. */
export const PUBLIC_LEGAL_DOCUMENT_ROUTES: readonly string[] = [
  'pages/me/settings-info-collect',
  'pages/me/settings-privacy-brief',
  'pages/me/privacy-policy',
  'pages/me/user-agreement',
]

export function isPublicLegalDocumentRoute(url: string): boolean {
  return PUBLIC_LEGAL_DOCUMENT_ROUTES.includes(routePathOf(url))
}

/** Signing in, registering and finding a lost password. */
export const PUBLIC_AUTH_ROUTES: readonly string[] = [
  'pages/auth/login',
  'pages/auth/register',
  'pages/auth/register-success',
  'pages/auth/forgot',
  'pages/auth/forgot-set',
]

/** Takes a route as the page stack names it, without a leading slash. */
export function isPublicAuthRoute(route: string): boolean {
  return !route.startsWith('/') && PUBLIC_AUTH_ROUTES.includes(routePathOf(route))
}

const AI_ROUTES =
  /^pages\/(create\/.*|trailer\/.*|cast\/.*|me\/my-assets|launch\/launch-apply|launch\/conference-apply)$/

/** Pages that send what the user made to an AI service. */
export function isAiConsentRoute(url: string): boolean {
  return AI_ROUTES.test(routePathOf(url))
}

function isDecodable(text: string): boolean {
  try {
    decodeURIComponent(text)
    return true
  } catch {
    return false
  }
}
