const LONGEST_SIDE = 640

/** Draws the picture that a video or an image shows now. Nothing when it has none, or may not be read. */
export function drawOpening(source: HTMLVideoElement | HTMLImageElement): HTMLCanvasElement | undefined {
  const isVideo = source instanceof HTMLVideoElement
  const width = isVideo ? source.videoWidth : source.naturalWidth
  const height = isVideo ? source.videoHeight : source.naturalHeight
  if (width <= 0 || height <= 0) return undefined
  const scale = Math.min(1, LONGEST_SIDE / Math.max(width, height))
  const canvas = document.createElement('canvas')
  canvas.width = Math.max(1, Math.round(width * scale))
  canvas.height = Math.max(1, Math.round(height * scale))
  try {
    canvas.getContext('2d')?.drawImage(source, 0, 0, canvas.width, canvas.height)
  } catch {
    return undefined
  }
  const fit = width < height ? 'var(--opening-portrait-fit, contain)' : 'contain'
  canvas.style.cssText = `display: block; width: 100%; height: 100%; object-fit: ${fit}`
  return canvas
}
