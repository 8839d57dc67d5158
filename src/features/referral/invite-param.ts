/*
 * Replaces the invitation in a shared link. An https link to a page that takes `inv`, on an origin
 * of a known environment, loses the code it carries and may gain the sharer's; other links come
 * back unchanged. The text is cut and joined by hand, so the remaining query pieces keep their
 * order and spelling.
 */
import { PUBLIC_USER_ID_PATTERN } from '@/features/account/consumer-profile'
import { parseAbsoluteUrl } from '@/lib/absolute-url'
import { ENVIRONMENT_ORIGINS, isAppPageOrigin, type EnvironmentName } from '@/lib/environments'
import { decodeQueryComponent } from '@/lib/query'
import { PUBLIC_PATHS } from '@/lib/routes/public-pages'
import { referralScopeOf } from './referral-scope'

export const INVITE_SHARE_PATHS: ReadonlySet<string> = new Set(
  [...PUBLIC_PATHS].flatMap(([path, { params }]) => (params.split(' ').includes('inv') ? path : [])),
)

/** Puts the sharer's own invitation into a shared link, in place of the one that it carried. */
export function withInviteParam(url: string, code: string | null | undefined): string {
  const parsed = parseAbsoluteUrl(url)
  if (parsed?.scheme !== 'https' || !INVITE_SHARE_PATHS.has(parsed.path)) return url
  const origin = `https://${parsed.host}`
  const environments = Object.keys(ENVIRONMENT_ORIGINS) as EnvironmentName[]
  if (!environments.some((name) => isAppPageOrigin(origin, name))) return url

  // A link into another environment loses its old code but gets none, as invitations count within
  // one environment.
  const isOurs = isAppPageOrigin(origin, referralScopeOf())
  const [address = '', ...fragments] = url.split('#')
  const pieces = parsed.query.split('&').filter((piece) => piece && nameOf(piece) !== 'inv')
  if (isOurs && code && PUBLIC_USER_ID_PATTERN.test(code)) pieces.push(`inv=${code}`)
  const query = pieces.length > 0 ? `?${pieces.join('&')}` : ''
  const fragment = fragments.length > 0 ? `#${fragments.join('#')}` : ''
  return address.replace(/\?.*$/s, '') + query + fragment
}

/**
 * Decoded before comparing, so that `%69nv=9` is found to be `inv` as well.
 */
const nameOf = (piece: string): string => decodeQueryComponent(piece.split('=')[0] ?? '')
