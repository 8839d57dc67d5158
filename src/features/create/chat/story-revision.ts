interface Revised {
  revision?: unknown
  updatedAt?: string
}

/** Whether a story record that has just arrived replaces the stored one. */
export function isNewerRevision(stored: Revised | null | undefined, next: Revised): boolean {
  if (!stored) return true
  const [before, after] = [stored.revision, next.revision]
  if (before === undefined || before === null) return after === undefined || after === null || typeof after === 'number'
  if (typeof before !== 'number' || typeof after !== 'number') return false
  if (before !== after) return after > before
  return Boolean(stored.updatedAt && next.updatedAt && next.updatedAt > stored.updatedAt)
}
