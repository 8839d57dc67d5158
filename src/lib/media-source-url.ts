import { isHostWithPort, isPort } from './http-url'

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
