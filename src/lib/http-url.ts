/** True for a text that names a place of its own on the web, not one relative to the page. */
export function isAbsoluteHttpUrl(text: string): boolean {
  return /^https?:\/\//i.test(text)
}

/** The trimmed address, or null for anything that isn't one on the web. */
export function httpUrlOrNull(value: unknown): string | null {
  const text = typeof value === 'string' ? value.trim() : ''
  return isAbsoluteHttpUrl(text) ? text : null
}
