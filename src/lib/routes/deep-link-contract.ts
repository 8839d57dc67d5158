/*
 * Derives from the environments' addresses and the table of public pages what a deep link may
 * contain: hosts, schemes, path beginnings, screens and their parameters. It only builds data when
 * it is loaded and judges no link itself.
 */
import { ENVIRONMENT_ORIGINS } from '../environments'
import { PUBLIC_PAGES, type PublicPage } from './public-pages'

export interface ContractScreen {
  readonly screenId: string
  /** Without a leading slash. */
  readonly routePath: string
  readonly allowedParams: readonly string[]
  readonly requiresAuth: boolean
  readonly linkPolicy: PublicPage['linkPolicy']
  readonly aliasOf?: string
}

export const OWN_DOMAIN = 'tavlo.example'
/** A host that holds one of these without being ours wants to be taken for us. */
export const LOOK_ALIKE_DOMAINS = [OWN_DOMAIN, 'lumo.example']

const { production, test, staging } = ENVIRONMENT_ORIGINS
const SITES = [production.share, production.h5, test.share, test.h5, staging.h5].map((origin) =>
  origin.replace('https://', ''),
)

/**
 * A page without parameters gets an empty list, because splitting an empty text would give one
 * empty name.
 */
const SCREENS: readonly ContractScreen[] = Object.entries(PUBLIC_PAGES).map(
  ([routePath, { params, opens, linkPolicy, aliasOf }]: [string, PublicPage]) => ({
    screenId: routePath.slice(routePath.lastIndexOf('/') + 1),
    routePath,
    allowedParams: params ? params.split(' ') : [],
    requiresAuth: opens === 'signed-in',
    linkPolicy,
    aliasOf,
  }),
)

/**
 * Screens are keyed by the last part of their path, so 'pages/a/list' and 'pages/b/list' would
 * share a key and the later would replace the earlier.
 */
export const DEEP_LINK_CONTRACT = {
  allowedHttpsHosts: [...new Set([...SITES, OWN_DOMAIN, `www.${OWN_DOMAIN}`, `m.${OWN_DOMAIN}`])],
  allowedSchemes: ['lumo'],
  httpsPathPrefixes: ['/l/', '/link/', '/pages/'],
  /** Compared in lower case. */
  forbiddenQueryKeys: (
    'token access_token accesstoken refresh_token refreshtoken password authorization bearer redirect url returnurl ' +
    'next cmd command code'
  ).split(' '),
  screens: Object.fromEntries(SCREENS.map((screen) => [screen.screenId, screen])),
  intent: { defaultTtlMs: 900_000 },
}
