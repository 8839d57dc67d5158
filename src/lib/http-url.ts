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

/** A host by its name, and its port if it has one. */
export function isHostWithPort(authority: string): boolean {
  const [host = '', port, ...rest] = authority.toLowerCase().split(':')
  if (rest.length > 0 || host.length > 253) return false
  if (port !== undefined && !isPort(port)) return false
  return host.split('.').every((label) => HOST_LABEL.test(label))
}

export const isPort = (text: string): boolean => /^\d{1,5}$/.test(text) && Number(text) >= 1 && Number(text) <= 65535
