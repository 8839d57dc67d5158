import { createHash, randomUUID } from 'node:crypto'
import { Refusal } from '../replies'

/** A photo or a voice that somebody has sent for their role. */
export interface Material {
  mediaId: string
  bytes: Uint8Array<ArrayBuffer>
  mimeType: string
  digest: string
}

const MEGABYTE = 1024 * 1024
const MOST_BYTES = { image: 10 * MEGABYTE, audio: 20 * MEGABYTE }
const LEAST_PIXELS = 64

export const kindOf = (mimeType: string): 'image' | 'audio' => (mimeType.startsWith('image/') ? 'image' : 'audio')

export const newMaterial = (bytes: Uint8Array<ArrayBuffer>, mimeType: string): Material => ({
  mediaId: `cast-${randomUUID()}`,
  bytes,
  mimeType,
  digest: createHash('md5').update(bytes).digest('hex'),
})

/** What a file is, its first bytes say; its name may say anything. */
const SIGNS: readonly [mimeType: string, sign: RegExp][] = [
  ['image/jpeg', /^\xff\xd8\xff/],
  ['image/png', /^\x89PNG/],
  ['image/webp', /^RIFF....WEBP/s],
  ['audio/wav', /^RIFF....WAVE/s],
  // Phones keep their photos in the same kind of box.
  ['audio/mp4', /^....ftyp(?!hei|hev|mif|msf|avi)/s],
  ['audio/ogg', /^OggS/],
  ['audio/flac', /^fLaC/],
  ['audio/webm', /^.E\xdf\xa3/s],
  ['audio/aac', /^\xff[\xf1\xf9]/],
  ['audio/mpeg', /^(ID3|\xff[\xe2-\xff])/],
]

export function checkMaterial(bytes: Uint8Array<ArrayBuffer>): Material {
  const head = String.fromCharCode(...bytes.subarray(0, 16))
  const mimeType = SIGNS.find(([, sign]) => sign.test(head))?.[0]
  if (!mimeType) throw new Refusal(415, 'media_unsupported')
  const kind = kindOf(mimeType)
  if (bytes.length > MOST_BYTES[kind]) throw new Refusal(413, kind === 'image' ? 'image_too_large' : 'media_too_large')
  if (kind === 'image') {
    const size = sizeOf(Buffer.from(bytes), mimeType)
    if (!size) throw new Refusal(422, 'invalid_image')
    if (Math.min(...size) < LEAST_PIXELS) throw new Refusal(422, 'image_too_small')
  }
  return newMaterial(bytes, mimeType)
}

type Size = [width: number, height: number]

function sizeOf(file: Buffer, mimeType: string): Size | undefined {
  try {
    if (mimeType === 'image/png') return [file.readUInt32BE(16), file.readUInt32BE(20)]
    return mimeType === 'image/jpeg' ? sizeOfJpeg(file) : sizeOfWebp(file)
  } catch {
    // It ends before it says how large it is.
    return undefined
  }
}

/** The size stands in the frame's head, behind pieces that each tell their length. */
function sizeOfJpeg(file: Buffer): Size {
  let place = 2
  for (;;) {
    const marker = file.readUInt8(place + 1)
    const isFrame = marker >= 0xc0 && marker <= 0xcf && ![0xc4, 0xc8, 0xcc].includes(marker)
    if (isFrame) return [file.readUInt16BE(place + 7), file.readUInt16BE(place + 5)]
    place += 2 + file.readUInt16BE(place + 2)
  }
}

function sizeOfWebp(file: Buffer): Size {
  const format = file.toString('latin1', 12, 16)
  if (format === 'VP8X') return [file.readUIntLE(24, 3) + 1, file.readUIntLE(27, 3) + 1]
  if (format === 'VP8 ') return [file.readUInt16LE(26) & 0x3fff, file.readUInt16LE(28) & 0x3fff]
  const bits = file.readUInt32LE(21)
  return [(bits & 0x3fff) + 1, ((bits >>> 14) & 0x3fff) + 1]
}
