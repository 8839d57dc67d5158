import { PAGE_ROUTES } from './page-routes'

/** Areas of which nearly every page may be opened after a sign-in. */
const OPEN_AREAS = /^pages\/(consume|auth|me|social|biz|common)\//

const EXCEPTIONS: ReadonlySet<string> = new Set([
  'pages/consume/video-detail',
  'pages/consume/promo-video-detail',
  'pages/consume/reader',
  'pages/consume/novel-reader',
  'pages/consume/home-ad-carrier',
  'pages/auth/ai-consent',
  'pages/auth/app-startup',
  'pages/me/legal-consent',
  'pages/me/sponsorship-order-detail',
  'pages/me/mine-guest',
  'pages/me/user-agreement',
  'pages/me/page-inspector',
])

const SINGLE_PAGES = [
  'pages/launch/conference',
  'pages/launch/premiere-drama-detail',
  'pages/create/create-entry',
  'pages/create/outlines',
  'pages/trailer/trailer-settings',
  'pages/trailer/trailer-story-assets',
  'pages/trailer/trailer-templates',
  'pages/cast/starring-auth',
]

/** Where a user may be sent after signing in; any other redirect ends on the home tab. */
export const AUTH_ALLOWED_PREFIXES: readonly string[] = [
  ...PAGE_ROUTES.filter((route) => OPEN_AREAS.test(route) && !EXCEPTIONS.has(route)),
  ...SINGLE_PAGES,
].map((route) => `/${route}`)
