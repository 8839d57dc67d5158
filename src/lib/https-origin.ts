export interface HttpsAddress {
  /** Without the port when it is the usual one. */
  origin: string
  /** Begins with "/", or is empty. */
  path: string
}

const ADDRESS = /^https:\/\/([a-z\d.-]+|\[[a-f\d:]+\])(?::(\d{1,5}))?(\/.*)?$/i
// eslint-disable-next-line no-control-regex
const FORBIDDEN = /[\s\u0000-\u001f\u007f-\u009f\\?#]/
const LABEL = /^[a-z\d](?:[a-z\d-]{0,61}[a-z\d])?$/
const USUAL_PORT = 443

/** Null for an address that a browser would have to repair, or with more in it than host, port and path. */
export function parseHttpsOrigin(text: string): HttpsAddress | null {
  const [, authority, digits, path = ''] = (!FORBIDDEN.test(text) && ADDRESS.exec(text)) || []
  if (!authority) return null
  const host = authority.toLowerCase()
  const isName = host.length <= 253 && host.split('.').every((label) => LABEL.test(label))
  const port = digits === undefined ? USUAL_PORT : Number(digits)
  if (!(host.startsWith('[') || isName) || port < 1 || port > 65_535) return null
  return { origin: `https://${host}${port === USUAL_PORT ? '' : `:${port}`}`, path }
}
