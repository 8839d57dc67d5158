const MAX_ID_LENGTH = 160

export function exactStringOrNull(value: unknown): string | null {
  return typeof value === 'string' && value !== '' && value === value.trim() ? value : null
}

/** An id that means the same inside and outside of an address. */
export function safeIdOrNull(value: unknown): string | null {
  const id = exactStringOrNull(value)
  if (!id || id.length > MAX_ID_LENGTH) return null
  try {
    return decodeURIComponent(id) === id ? id : null
  } catch {
    return null
  }
}
