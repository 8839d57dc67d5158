const LEAST_MS = 60_000
const LONGEST_FOR_PICTURES_MS = 180_000
/** Of a slow line. */
const BYTES_PER_MS = 16

/** How long a file may take on its way. Whoever sends a picture can do nothing else with its page until then. */
export function transferLimitMs(sizeBytes: number, isPicture = false): number {
  const limitMs = Math.max(LEAST_MS, sizeBytes / BYTES_PER_MS)
  return isPicture ? Math.min(LONGEST_FOR_PICTURES_MS, limitMs) : limitMs
}
