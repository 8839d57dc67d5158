export type QueryRecord = Readonly<Record<string, string | number | boolean | null | undefined>>

/** Writes "k=v" pairs joined with "&". Nothing, false and the empty text are left out; zero stays. */
export function encodeQuery(record: QueryRecord): string {
  return Object.entries(record)
    .filter(([, value]) => value !== undefined && value !== null && value !== false && value !== '')
    .map(([key, value]) => `${encodeComponent(key)}=${encodeComponent(String(value))}`)
    .join('&')
}

/** The path must not hold a query yet. */
export function withQuery(path: string, record: QueryRecord): string {
  const query = encodeQuery(record)
  return query ? `${path}?${query}` : path
}

/** What can't be decoded comes back as it was received, its "+" included. */
export function decodeQueryComponent(text: string): string {
  try {
    return decodeURIComponent(text.replaceAll('+', ' '))
  } catch {
    return text
  }
}

/** Takes a query with or without its "?". Of several values with one name the last one counts. */
export function parseQuery(query: string | null | undefined): Record<string, string> {
  const pieces = (query ?? '').replace(/^\?/, '').split('&')
  return Object.fromEntries(pieces.map(parsePair).filter(([key]) => key))
}

function parsePair(piece: string): [key: string, value: string] {
  const end = piece.indexOf('=')
  if (end < 0) return [decodeQueryComponent(piece), '']
  return [decodeQueryComponent(piece.slice(0, end)), decodeQueryComponent(piece.slice(end + 1))]
}

// A text that was cut in the middle of an emoji ends in half a character, on which `encodeURIComponent` throws.
function encodeComponent(text: string): string {
  return encodeURIComponent(text.replace(/\p{Surrogate}/gu, '\uFFFD'))
}
