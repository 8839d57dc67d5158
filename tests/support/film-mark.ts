/**
 * Sample videos carry their film's number and the frame's in the upper left corner, too faint to be noticed: fourteen
 * squares below each other, one lit, one dark, four for the film, eight for the frame, the highest bit first. A lit
 * square's left half is a shade brighter than its right one, a dark square's a shade darker. Thirty frames are a second,
 * and a film has 240. Runs inside the page: `page.locator('video').evaluate(readFilmMark)`.
 */
export function readFilmMark(video: HTMLVideoElement): { film: number; frame: number } | null {
  const square = Math.min(video.videoWidth, video.videoHeight) / 30
  const picture = square && new OffscreenCanvas(square, square * 14).getContext('2d', { willReadFrequently: true })
  if (!picture) return null
  picture.drawImage(video, 0, 0)
  const brightnessOfHalf = (x: number, y: number) => {
    const { data } = picture.getImageData(x, y, square / 2, square)
    return data.reduce((sum, value) => sum + value, 0) / data.length
  }
  const shades = Array.from({ length: 14 }, (_, index) => {
    const y = index * square
    return brightnessOfHalf(0, y) - brightnessOfHalf(square / 2, y)
  })
  const [lit = 0, dark = 0, ...bits] = shades
  const isMarked = lit > 0 && dark < 0 && shades.every((shade) => Math.abs(shade) > 1)
  if (!isMarked) return null
  const number = bits.reduce((sum, shade) => sum * 2 + (shade > 0 ? 1 : 0), 0)
  return { film: number >> 8, frame: number & 255 }
}
