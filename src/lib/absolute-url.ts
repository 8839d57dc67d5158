export interface AbsoluteUrl {
  readonly scheme: string
  readonly host: string
  /** Begins with "/", or is empty. */
  readonly path: string
  /** Without its "?". */
  readonly query: string
}

const MAX_LENGTH = 2048
const URL_PARTS = /^([a-z][a-z0-9+.-]*):\/\/([^/?#]*)([^?#]*)(?:\?([^#]*))?/i
const HOST = /^[a-z0-9-]+(\.[a-z0-9-]+)*$/
const PATH = /^[\w\-.~%!$&'()*+,;=:@/]*$/
const QUERY = /^[\w\-.~%!$&'()*+,;=:@/?]*$/

/**
 * Reads a link far more strictly than a browser does: no port, no user, no backslash or blank, nothing repaired. What
 * passes means the same to everyone who reads it after us. A fragment is dropped.
 */
export function parseAbsoluteUrl(text: unknown): AbsoluteUrl | null {
  // eslint-disable-next-line no-control-regex
  if (typeof text !== 'string' || text.length > MAX_LENGTH || /[\u0000-\u0020\u007f\\]/.test(text)) return null
  const [, scheme, authority, path = '', query = ''] = URL_PARTS.exec(text) ?? []
  if (!scheme || !authority) return null
  const host = authority.toLowerCase()
  if (!HOST.test(host) || !PATH.test(path) || !QUERY.test(query)) return null
  return { scheme: scheme.toLowerCase(), host, path, query }
}
