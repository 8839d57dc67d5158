import { ENVIRONMENT_ORIGINS } from '@/lib/environments'
import { withQuery } from '@/lib/query'

interface Origins {
  apiOrigin: string
  shareOrigin: string
  /** Where profiles can be looked at during development. */
  previewOrigin?: string
}

interface Origin {
  url: string
  isSecure: boolean
  host: string
  /** Without the part that tells what the host is for. */
  site: string
}

const ORIGIN = /^(https?):\/\/([a-z\d.-]+)(?::(\d{1,5}))?\/?$/
const LOOPBACK = ['127.0.0.1', 'localhost']

function parseOrigin(text = ''): Origin | null {
  const url = text.trim().toLowerCase()
  const [, scheme, host = '', port] = ORIGIN.exec(url) ?? []
  if (!host || /^\.|\.$|\.\./.test(host)) return null
  if (port !== undefined && (Number(port) < 1 || Number(port) > 65535)) return null
  return {
    url: url.replace(/\/$/, ''),
    isSecure: scheme === 'https',
    host,
    site: host.replace(/^(api|app|link)\./, ''),
  }
}

/** The link to somebody's page, on the site that belongs to this service. Null: there is none. */
export function profileShareUrl(userId: string, { apiOrigin, shareOrigin, previewOrigin }: Origins): string | null {
  const id = userId.trim()
  const [api, share, preview] = [apiOrigin, shareOrigin, previewOrigin].map(parseOrigin)
  if (!id || !api) return null
  const { api: testApi, h5: testSite } = ENVIRONMENT_ORIGINS.test
  const isTest = [testApi, testSite].some((origin) => parseOrigin(origin)?.host === api.host)
  const isPreview =
    preview?.host === api.host || (LOOPBACK.includes(api.host) && LOOPBACK.includes(preview?.host ?? ''))
  const site =
    (share?.isSecure && share.site === api.site && share.url) || (isTest && testSite) || (isPreview && preview?.url)
  return site ? withQuery(`${site}/pages/consume/user-profile`, { userId: id }) : null
}
