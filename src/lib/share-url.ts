import { parseAbsoluteUrl } from './absolute-url'
import { readBuildSetting } from './build-settings'
import { ENVIRONMENT_ORIGINS, environmentForOrigin, shareOriginForEnvironment } from './environments'
import { withQuery, type QueryRecord } from './query'
import type { PublicPath } from './routes/public-pages'

export const DEFAULT_PUBLIC_SHARE_ORIGIN = ENVIRONMENT_ORIGINS.production.share
/** For a share that has no picture of its own. */
export const DEFAULT_WECHAT_SHARE_IMAGE_URL = '/static/lumo-logo.png'

/** Where the links that this app hands out begin. */
export const publicShareOrigin = resolveShareOrigin(
  readBuildSetting('LUMO_PUBLIC_SHARE_ORIGIN').trim(),
  readBuildSetting('LUMO_API_BASE_URL'),
)

/** The environment of the service decides; the setting counts for a service that belongs to none. */
export function resolveShareOrigin(setting: string, apiBaseUrl: string): string {
  const configured = setting ? normalizePublicShareOrigin(setting) : DEFAULT_PUBLIC_SHARE_ORIGIN
  if (!configured) throw new Error('LUMO_PUBLIC_SHARE_ORIGIN must be a bare HTTPS origin.')
  return shareOriginForEnvironment(environmentForOrigin(apiBaseUrl)) ?? configured
}

/** Gives null for anything but a bare https origin. */
export function normalizePublicShareOrigin(text: string): string | null {
  const trimmed = text.trim().replace(/\/$/, '')
  const url = trimmed.includes('#') ? null : parseAbsoluteUrl(trimmed)
  const isBareOrigin = url?.scheme === 'https' && !url.path && !url.query
  return isBareOrigin ? `https://${url.host}` : null
}

/** Gives null when no safe link can be made. The query belongs into the parameters, never into the path. */
export function buildPublicShareUrl(
  path: PublicPath,
  params: QueryRecord = {},
  origin: string = publicShareOrigin,
): string | null {
  const isPlainPath = /^\/(?!\/)[\w\-.~%!$&'()*+,;=:@/]*$/.test(path)
  return origin && isPlainPath ? withQuery(origin + path, params) : null
}
