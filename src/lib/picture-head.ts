/** What a picture says of itself in its first bytes, before anybody draws it. */
export interface PictureHead {
  format: 'jpeg' | 'png' | 'webp' | 'other'
  /** As it is stored: a camera may have been held upright. Missing when it stands further behind. */
  size?: { width: number; height: number }
}

const hasText = (bytes: Uint8Array, at: number, text: string): boolean =>
  text.split('').every((character, place) => bytes[at + place] === character.charCodeAt(0))

/** 0xc4, 0xc8 and 0xcc are tables, the others between begin a picture. */
export const isFrameMarker = (marker: number): boolean =>
  marker >= 0xc0 && marker <= 0xcf && ![0xc4, 0xc8, 0xcc].includes(marker)

function sizeOfJpeg(view: DataView): PictureHead['size'] {
  let at = 2
  while (at + 9 <= view.byteLength && view.getUint8(at) === 0xff) {
    const marker = view.getUint8(at + 1)
    if (isFrameMarker(marker)) return { height: view.getUint16(at + 5), width: view.getUint16(at + 7) }
    // Any number of these may fill the space before a marker.
    at += marker === 0xff ? 1 : 2 + view.getUint16(at + 2)
  }
  return undefined
}

function sizeOfWebp(bytes: Uint8Array, view: DataView): PictureHead['size'] {
  if (view.byteLength < 30) return undefined
  if (hasText(bytes, 12, 'VP8X')) {
    const [width, height] = [24, 27].map((at) => 1 + (view.getUint32(at - 1, true) >>> 8))
    return { width: width ?? 0, height: height ?? 0 }
  }
  if (hasText(bytes, 12, 'VP8L')) {
    const sides = view.getUint32(21, true)
    return { width: 1 + (sides & 0x3fff), height: 1 + ((sides >>> 14) & 0x3fff) }
  }
  return { width: view.getUint16(26, true) & 0x3fff, height: view.getUint16(28, true) & 0x3fff }
}

export function readPictureHead(bytes: Uint8Array): PictureHead {
  const view = new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength)
  if (hasText(bytes, 0, '\xff\xd8\xff')) return { format: 'jpeg', size: sizeOfJpeg(view) }
  if (hasText(bytes, 0, '\x89PNG\r\n\x1a\n')) {
    return {
      format: 'png',
      ...(bytes.length >= 24 && { size: { width: view.getUint32(16), height: view.getUint32(20) } }),
    }
  }
  const isWebp = hasText(bytes, 0, 'RIFF') && hasText(bytes, 8, 'WEBP')
  return isWebp ? { format: 'webp', size: sizeOfWebp(bytes, view) } : { format: 'other' }
}
