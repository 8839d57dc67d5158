import { parseAbsoluteUrl, type AbsoluteUrl } from '../absolute-url'
import { decodeQueryComponent, encodeQuery, parseQuery } from '../query'
import { DEEP_LINK_CONTRACT, LOOK_ALIKE_DOMAINS, OWN_DOMAIN, type ContractScreen } from './deep-link-contract'
import {
  checkCreateEntryParams,
  checkLinkParams,
  deepLinkRejection,
  SCREEN_RULES,
  type DeepLinkRejection,
} from './deep-link-rules'
import { CREATE_TAB } from './root-tabs'

export { checkCreateEntryParams, checkLinkParams, deepLinkRejection } from './deep-link-rules'
export type { DeepLinkReason, DeepLinkRejection } from './deep-link-rules'

export interface DeepLinkIntent {
  /** Every accepted link has its own, also when it is handed over again. */
  readonly intentId: string
  readonly screenId: string
  /** Without a leading slash. */
  readonly routePath: string
  readonly params: Readonly<Record<string, string>>
  readonly requiresAuth: boolean
  readonly expiresAt: number
  readonly source: DeepLinkSource
  readonly linkPolicy: ContractScreen['linkPolicy']
}

export type DeepLinkSource = 'https-link' | 'scheme'
export type DeepLinkResult = { ok: true; intent: DeepLinkIntent } | DeepLinkRejection

interface DeepLinkOptions {
  source: DeepLinkSource
  now: number
}

let acceptedLinks = 0

/** Accepts only what the contract lists; a link from outside opens no page any other way. */
export function parseDeepLink(link: unknown, { source, now }: DeepLinkOptions): DeepLinkResult {
  const text = typeof link === 'string' ? link.trim() : ''
  if (typeof link !== 'string' || !link) return deepLinkRejection('malformed', 'empty link')
  if (/^(\/\/|javascript:)/i.test(text)) return deepLinkRejection('open_redirect', 'unsafe URL')
  const url = parseAbsoluteUrl(/^https:/i.test(text) ? withoutAdditions(text) : text)
  if (!url) return deepLinkRejection('malformed', 'invalid URL')

  const isHttps = source === 'https-link' || url.scheme === 'https'
  const rejection = isHttps ? checkHttpsAddress(url) : checkScheme(url)
  if (rejection) return rejection
  // In a link of the app's own scheme the page's path begins where other links have their host.
  const path = isHttps ? url.path || '/' : `/${url.host}${url.path}`
  const screen = screenAt(path)
  if (!screen) return deepLinkRejection('unknown_path', `unknown path ${path}`)

  const params = parseQuery(url.query)
  return checkParams(screen, params, url.query) ?? { ok: true, intent: createIntent(screen, params, { source, now }) }
}

const screenAt = (path: string): ContractScreen | undefined =>
  Object.values(DEEP_LINK_CONTRACT.screens).find(({ routePath }) => routePath === trimRouteSlashes(path))

/** Reads a page's address within the app as a link to it from outside would be read. */
export function parseRouteAsLink(route: string, now: number): DeepLinkResult {
  return parseDeepLink(`https://${OWN_DOMAIN}${route}`, { source: 'https-link', now })
}

function checkHttpsAddress({ scheme, host, path }: AbsoluteUrl): DeepLinkRejection | null {
  const { allowedHttpsHosts, httpsPathPrefixes } = DEEP_LINK_CONTRACT
  if (scheme !== 'https') return deepLinkRejection('unsupported_scheme', 'https required')
  if (!allowedHttpsHosts.includes(host)) {
    const isLookAlike = LOOK_ALIKE_DOMAINS.some((domain) => host.includes(domain))
    return isLookAlike
      ? deepLinkRejection('open_redirect', `untrusted host ${host}`)
      : deepLinkRejection('unknown_host', `host ${host}`)
  }
  const isKnown = httpsPathPrefixes.some((prefix) => path.startsWith(prefix))
  return isKnown ? null : deepLinkRejection('unknown_path', `path ${path || '/'}`)
}

function checkScheme({ scheme }: AbsoluteUrl): DeepLinkRejection | null {
  return DEEP_LINK_CONTRACT.allowedSchemes.includes(scheme) ? null : deepLinkRejection('unsupported_scheme', scheme)
}

function checkParams(screen: ContractScreen, params: Record<string, string>, query: string): DeepLinkRejection | null {
  const rejection = checkLinkParams(screen, params, DEEP_LINK_CONTRACT)
  if (rejection) return rejection
  if (params.inv !== undefined && !isInvitation(params.inv, query)) {
    return deepLinkRejection('malformed', 'invalid referral code')
  }
  const fault = SCREEN_RULES[screen.screenId]?.(params)
  return fault ? deepLinkRejection('malformed', fault) : null
}

/** A second code in the same link could credit somebody else than the one that was checked. */
function isInvitation(code: string, query: string): boolean {
  const names = query.split('&').map((piece) => decodeQueryComponent(piece.split('=', 1)[0] ?? ''))
  return /^[1-9]\d{8}$/.test(code) && names.filter((name) => name === 'inv').length === 1
}

function createIntent(
  screen: ContractScreen,
  params: Record<string, string>,
  { source, now }: DeepLinkOptions,
): DeepLinkIntent {
  acceptedLinks += 1
  return {
    intentId: `mli-${now}-${acceptedLinks}`,
    screenId: screen.aliasOf ?? screen.screenId,
    routePath: screen.routePath,
    params,
    // Only the reader's links may carry this one: a manuscript, which is shown to its author alone.
    requiresAuth: screen.requiresAuth || Boolean(params.novelId),
    expiresAt: now + DEEP_LINK_CONTRACT.intent.defaultTtlMs,
    source,
    linkPolicy: screen.linkPolicy,
  }
}

export function trimRouteSlashes(path: string): string {
  return path.replace(/^\/+/, '').replace(/\/+$/, '')
}

/** The one way to write a link to a chat of the create tab, or null when the route is no such link. */
export function sanitizeCreateEntryLink(route: string): string | null {
  if (!route.startsWith(`${CREATE_TAB}?`) || route.includes('#')) return null
  const url = parseAbsoluteUrl(`https://${OWN_DOMAIN}${route}`)
  const params = parseQuery(url?.query)
  const screen = DEEP_LINK_CONTRACT.screens['create-entry']
  if (!url || !screen || Object.keys(params).length === 0) return null
  if (checkCreateEntryParams(params) || checkLinkParams(screen, params, DEEP_LINK_CONTRACT)) return null
  return `${CREATE_TAB}?${encodeQuery(params)}`
}

interface WebLocation {
  readonly pathname: string
  readonly search: string
  readonly hash: string
}

/** The page that a browser's address names: by its path in shared links, else after the "#". */
export function routeFromLocation({ pathname, search, hash }: WebLocation): string | null {
  const path = pathname.trim()
  if (path && path !== '/') {
    const query = search.trim().replace(/^\?/, '')
    const route = withoutAdditions(`${path.startsWith('/') ? path : `/${path}`}?${query}`)
    const screen = screenAt(path)
    return screen ? withAllowedParams(route, screen) : route
  }
  const route = hash.trim()
  return route.startsWith('#/') && route !== '#/' ? withoutAdditions(route.slice(1)) : null
}

/** WeChat tells in "from" where a link was opened, also on pages that know another "from". */
const ADDITION = /^(isappinstalled=[01]|from=(singlemessage|groupmessage|timeline)|(utm_\w+|fbclid|nsukey)(=.*)?)$/s

/**
 * Chats, mail and campaigns add parameters of their own to a link, and many pages take none that they don't know. What follows its "#"
 * goes, too.
 */
export const withoutAdditions = (link: string): string =>
  changeQuery(link.replace(/#.*/s, ''), (piece) => (ADDITION.test(decodeQueryComponent(piece)) ? [] : [piece]))

/** How pages call what older links name differently. */
const NEWER_NAMES: Readonly<Record<string, string>> = { releaseId: 'id', inviteId: 'invitationId', token: 'capability' }

/**
 * A browser opens a link with more than its page allows, and leaves the rest out. An older name counts only where the newer one is
 * missing.
 */
function withAllowedParams(route: string, { allowedParams }: ContractScreen): string {
  const given = parseQuery(route.split(/\?(.*)/s)[1])
  return changeQuery(route, (piece) => {
    const [written = '', value = ''] = piece.split(/=(.*)/s)
    const name = decodeQueryComponent(written)
    if (allowedParams.includes(name)) return [piece]
    const newer = NEWER_NAMES[name] ?? ''
    return allowedParams.includes(newer) && !given[newer] ? [`${newer}=${value}`] : []
  })
}

/** Each piece for itself: where a name stands twice, that must still be seen. */
function changeQuery(link: string, change: (piece: string) => string[]): string {
  const [page = '', query = ''] = link.split(/\?(.*)/s)
  const pieces = query.split('&').flatMap(change)
  return page + (pieces.join('') && `?${pieces.join('&')}`)
}
