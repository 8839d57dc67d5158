/**
 * Sorts a picture or video by its shape: 1920 by 1080 is landscape with a ratio of about 1.78.
 */
export interface Aspect {
  orientation: 'landscape' | 'portrait' | 'square' | 'unknown'
  /** Width by height; null when the size is not known. */
  ratio: number | null
}

export function classifyAspect(size: { width?: number; height?: number } | null | undefined): Aspect {
  const { width = 0, height = 0 } = size ?? {}
  // One missing, zero, negative or endless side is enough to leave both answers open.
  const isKnown = [width, height].every((length) => Number.isFinite(length) && length > 0)
  if (!isKnown) return { orientation: 'unknown', ratio: null }
  const ratio = width / height
  return { orientation: ratio > 1 ? 'landscape' : ratio < 1 ? 'portrait' : 'square', ratio }
}
