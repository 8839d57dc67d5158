/*
 * Checks the way into the sign-in page and back out: which routes may be returned to, how such a
 * route is packed into the sign-in address, and how it is read again. Writing and reading are
 * tested as a pair, because the route is a complete address inside another one's query and must be
 * encoded exactly once. The remaining tests cover the fallback to the me tab, the general redirect
 * check and the page lists for public access and AI consent.
 */
import { expect, it } from 'vitest'
import { sanitizeInternalRedirect } from '../internal-redirect'
import {
  currentRouteForRedirect,
  isAiConsentRoute,
  isPublicAuthRoute,
  isPublicLegalDocumentRoute,
  LOGIN_REDIRECT_ROUTES,
  loginUrlWithRedirect,
  parseLoginRedirect,
  sanitizeLoginRedirect,
} from './login-redirect'
import { PAGE_ROUTES } from './page-routes'
import { AUTH_ALLOWED_PREFIXES } from './post-sign-in-routes'
import { SCREEN_REGISTRY } from './screen-registry'

it('leads back from a sign-in to all pages but twelve, every screen of the registry among them', () => {
  // Twelve is the size of the exclusion list. An entry there that matches no page would make the
  // difference smaller and fail here.
  expect(PAGE_ROUTES.length - LOGIN_REDIRECT_ROUTES.size).toBe(12)
  expect(SCREEN_REGISTRY.filter(({ routePath }) => !LOGIN_REDIRECT_ROUTES.has(`/${routePath}`))).toEqual([])
})

// "%2" is an incomplete escape that cannot be decoded. "/constructor" would be found in a plain
// object through its prototype, but not in a set.
it.each([
  ['/pages/consume/drama-detail?id=42', true],
  ['//pages/me/mine-home', false],
  ['/pages/me/mine-home#x', false],
  ['/pages/me/mine-home?q=%2', false],
  ['/pages/me\\mine-home', false],
  ['pages/me/mine-home', false],
  ['/pages/auth/ai-consent', false],
  ['/constructor', false],
  [42, false],
])('a sign-in may lead back to %s: %s', (route, isAccepted) => {
  expect(sanitizeLoginRedirect(route)).toBe(isAccepted ? route : null)
})

// `gate` defaults to the opposite of `expired`, so without options the address has "gate=1", and
// with `expired` alone it has no gate.
it.each([
  [undefined, 'gate=1&'],
  [{ expired: true }, 'expired=1&'],
  [{ expired: true, gate: true }, 'gate=1&expired=1&'],
])('with %j the sign-in page is opened with %s and the way back', (options, flags) => {
  const url = loginUrlWithRedirect('/pages/me/my-novels?tab=a&x=%2B', options)
  // The route's own "%2B" becomes "%252B"; reading decodes once and restores "%2B" instead of a
  // plus sign.
  expect(url).toBe(`/pages/auth/login?${flags}redirect=%2Fpages%2Fme%2Fmy-novels%3Ftab%3Da%26x%3D%252B`)
  expect(parseLoginRedirect(url)?.redirectPath).toBe('/pages/me/my-novels?tab=a&x=%2B')
})

it('refuses to send anyone back to a page outside the list', () => {
  expect(() => loginUrlWithRedirect('/pages/debug/stitch-spike')).toThrow('E_LOGIN_REDIRECT')
})

const SETTINGS = '%2Fpages%2Fme%2Fsettings'

// In the object form the redirect may still be encoded: it is tried as given, then decoded. The
// string form refuses a doubled name, because the object built from the pairs has fewer keys than
// there were pairs. At least one flag must be present, and "1" is its only value.
it.each([
  [
    { gate: '1', redirect: SETTINGS },
    { gate: true, expired: false, redirectPath: '/pages/me/settings' },
  ],
  [
    `/pages/auth/login?expired=1&redirect=${SETTINGS}`,
    { gate: false, expired: true, redirectPath: '/pages/me/settings' },
  ],
  [`/pages/auth/login?gate=1&gate=1&redirect=${SETTINGS}`, null],
  [`/pages/auth/login?gate=1&from=x&redirect=${SETTINGS}`, null],
  [`/pages/auth/login?gate=0&redirect=${SETTINGS}`, null],
  [`/pages/auth/login?redirect=${SETTINGS}`, null],
  ['/pages/auth/login?gate=1&redirect=%2Fpages%2Fauth%2Fai-consent', null],
  ['/pages/auth/login?gate=1&redirect=%ZZ', null],
  ['/pages/auth/login?gate=1', null],
  ['/pages/auth/login?', null],
  [{}, null],
])('%j is read as %j', (input, expected) => {
  expect(parseLoginRedirect(input)).toEqual(expected)
})

it('names the open page with its query, or the me tab', () => {
  const drama = { route: 'pages/consume/drama-detail', options: { id: '7' } }
  expect(currentRouteForRedirect({ ...drama, fullPath: 'pages/consume/drama-detail?id=7' })).toBe(
    '/pages/consume/drama-detail?id=7',
  )
  // "%7" cannot be decoded, so the route is rebuilt from the page's options.
  expect(currentRouteForRedirect({ ...drama, fullPath: 'pages/consume/drama-detail?id=%7' })).toBe(
    '/pages/consume/drama-detail?id=7',
  )
  const preview = 'pages/_preview/create-chat-preview'
  expect(currentRouteForRedirect({ route: preview, fullPath: preview, options: {} })).toBe('/pages/me/mine-home')
  expect(currentRouteForRedirect(undefined)).toBe('/pages/me/mine-home')
})

it('lists the pages of some areas to be opened after a sign-in, and none of the others, but for twenty', () => {
  const isInOpenArea = (route: string) => /^pages\/(consume|auth|me|social|biz|common)\//.test(route)
  const isListed = (route: string) => AUTH_ALLOWED_PREFIXES.includes(`/${route}`)
  // The twenty counts exceptions of both kinds: listed pages outside these areas and unlisted ones
  // inside.
  expect(PAGE_ROUTES.filter((route) => isListed(route) !== isInOpenArea(route))).toHaveLength(20)
})

// Outer spaces are trimmed, inner ones lead to the fallback. The outlines route is well formed and
// fails only on the allowed prefixes.
it.each([
  ['/pages/me/settings?tab=1', '/pages/me/settings?tab=1'],
  [' /pages/me/settings ', '/pages/me/settings'],
  ['//pages/me/settings', '/home'],
  ['/pages/me/a b', '/home'],
  ['/pages/me/a\\b', '/home'],
  ['pages/me/settings', '/home'],
  ['/pages/create/outlines', '/home'],
  [undefined, '/home'],
])('the redirect "%s" ends on %s', (candidate, expected) => {
  expect(sanitizeInternalRedirect(candidate, { allowedPrefixes: ['/pages/me'], fallback: '/home' })).toBe(expected)
})

it('knows which pages need no sign-in and which need the consent to AI', () => {
  const legal = ['pages/me/user-agreement', '/pages/me/user-agreement?from=x', '/pages/me/user-agreement-2']
  // Whole routes are compared after the query is cut off, so "user-agreement-2" does not count as
  // the agreement.
  expect(legal.map(isPublicLegalDocumentRoute)).toEqual([true, true, false])
  const auth = ['pages/auth/login', 'pages/auth/login?gate=1', '/pages/auth/login', 'pages/auth/ai-consent']
  // The third is refused for its leading slash alone; the legal check above accepts both forms.
  expect(auth.map(isPublicAuthRoute)).toEqual([true, true, false, false])
  const ai = [
    '/pages/create/create-entry?x=1',
    'pages/me/my-assets',
    '/pages/me/my-assets-2',
    '/pages/launch/conference',
  ]
  expect(ai.map(isAiConsentRoute)).toEqual([true, true, false, false])
})
