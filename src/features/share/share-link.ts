import { parseAbsoluteUrl } from '@/lib/absolute-url'
import { withQuery } from '@/lib/query'
import { PUBLIC_PATHS, type ShareLinkKind } from '@/lib/routes/public-pages'
import { publicShareOrigin } from '@/lib/share-url'
import { isPremiereLiveId } from './premiere-live-share'
import type { ShareKindLabel } from './share-kinds'

/** Of a release, it is known only with its content what it is. */
export const SHARE_LINK_LABELS: Readonly<Record<Exclude<ShareLinkKind, 'release'>, ShareKindLabel>> = {
  profile: '名片',
  interview: '采访邀请',
  premiere: '首映礼',
  premiere_live: '首映礼直播',
  premiere_poster: '首映纪念',
  download: 'App邀请',
}

export interface ShareLink {
  kind: ShareLinkKind
  id: string
  /** The public address, with nothing in it but the id and the sharer's invitation. */
  url: string
  /** The page that the app opens for it; "" for a release, whose page depends on what it is. */
  route: string
}

export const PREMIERE_LIVE_SHARE_ROUTE = '/pages/h5/premiere-live-share'

const MAX_VALUE_LENGTH = 160
// eslint-disable-next-line no-control-regex
const UNSAFE_VALUE = /[\s\u0000-\u001f\u007f/\\?#]/
const INVITE_CODE = /^[1-9]\d{8}$/

/** Gives null for everything but this app's own shared links; callers then treat it as text. */
export function buildShareLink(candidate: string, origin: string = publicShareOrigin): ShareLink | null {
  const url = candidate.includes('#') ? null : parseAbsoluteUrl(candidate)
  const host = parseAbsoluteUrl(origin)?.host
  const row = url && PUBLIC_PATHS.get(url.path)?.card
  if (!url || !row || url.scheme !== 'https' || url.host !== host) return null

  const { kind, idParam } = row
  const values = readValues(url.query, new Set([idParam, 'from', 'inv']))
  const id = values?.get(idParam)
  const inv = values?.get('inv')
  if (!values || !id || (inv !== undefined && !INVITE_CODE.test(inv))) return null
  if (kind === 'premiere_live' && (values.has('from') || !isPremiereLiveId(id))) return null

  const query = { [idParam]: id, inv }
  return {
    kind,
    id,
    url: withQuery(`https://${host}${url.path}`, query),
    route: kind === 'release' ? '' : withQuery(url.path, query),
  }
}

function readValues(query: string, allowed: ReadonlySet<string>): Map<string, string> | null {
  const values = new Map<string, string>()
  for (const piece of query.split('&')) {
    const end = piece.indexOf('=')
    const name = end > 0 ? decode(piece.slice(0, end)) : undefined
    const value = decode(piece.slice(end + 1))
    if (!name || !allowed.has(name) || values.has(name)) return null
    if (!value || value.length > MAX_VALUE_LENGTH || UNSAFE_VALUE.test(value)) return null
    values.set(name, value)
  }
  return values
}

function decode(text: string): string | undefined {
  try {
    return decodeURIComponent(text)
  } catch {
    return undefined
  }
}
