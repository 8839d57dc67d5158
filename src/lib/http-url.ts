/** True for a text that names a place of its own on the web, not one relative to the page. */
export function isAbsoluteHttpUrl(text: string): boolean {
  return /^https?:\/\//i.test(text)
}

/** The trimmed address, or null for anything that isn't one on the web. */
export function httpUrlOrNull(value: unknown): string | null {
  const text = typeof value === 'string' ? value.trim() : ''
  return isAbsoluteHttpUrl(text) ? text : null
}

const HTTP_PARTS = /^https?:\/\/([^/?#]*)(.*)$/i
const HOST_LABEL = /^[a-z\d](?:[a-z\d-]{0,61}[a-z\d])?$/
const PATH = /^(?:[\w\-.~!$&'()*+,;=:@/?#[\]]|%[\da-f]{2})*$/i

/** Whether a picture can be loaded from it. Stricter than a browser: no user part, no blanks, nothing to repair. */
export function isHttpUrl(value: unknown): value is string {
  if (typeof value !== 'string' || value.length > 2048) return false
  const [, authority, path = ''] = HTTP_PARTS.exec(value) ?? []
  if (!authority || !PATH.test(path)) return false
  return isHostWithPort(authority)
}

function isHostWithPort(authority: string): boolean {
  const [host = '', port, ...rest] = authority.toLowerCase().split(':')
  if (rest.length > 0 || host.length > 253) return false
  if (port !== undefined && !isPort(port)) return false
  return host.split('.').every((label) => HOST_LABEL.test(label))
}

const isPort = (text: string): boolean => /^\d{1,5}$/.test(text) && Number(text) >= 1 && Number(text) <= 65535

const HTTPS_PARTS = /^https:\/\/([^/?#]+)([\w\-.~%!$&'()*+,;=:@/]*)(?:\?([^#]*))?$/
const IPV6_AUTHORITY = /^\[([\da-f.]*:[\da-f:.]*)\](?::(\d+))?$/i

/** Where a film may be taken from: no user in the address, and a query only if it is signed. */
export function isCredentialFreeHttpsUrl(text: string): boolean {
  const [, authority, , query = ''] = HTTPS_PARTS.exec(text) ?? []
  if (!authority || query.split('').some((sign) => sign <= ' ' || sign === '\x7F' || sign === '\\')) return false
  const [isIpv6, , port] = IPV6_AUTHORITY.exec(authority) ?? []
  if (isIpv6 ? port && !isPort(port) : !isHostWithPort(authority)) return false
  const pairs = query.split('&')
  return !query || (pairs.every((pair) => pair.indexOf('=') > 0) && pairs.some((pair) => pair.startsWith('auth_key=')))
}
