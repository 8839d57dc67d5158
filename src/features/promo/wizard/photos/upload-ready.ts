/*
 * Decides from the bytes whether a PNG or JPEG can be uploaded unchanged. The declared type picks
 * one of two walkers, which step through the segments or chunks and hold each length against the
 * file before they use it. Both pass camera notes on to `isUprightExif`. Whatever can't be
 * followed to a proper end counts as not ready; pixels aren't decoded.
 */
import { isFrameMarker } from '@/lib/picture-head'

const startsWith = (bytes: Uint8Array, text: string): boolean =>
  text.split('').every((character, at) => bytes[at] === character.charCodeAt(0))

/**
 * A `subarray` shares the buffer of the whole file, so offset and length have to be passed on, or
 * reads would start at the beginning of the file.
 */
const viewOf = ({ buffer, byteOffset, byteLength }: Uint8Array): DataView =>
  new DataView(buffer, byteOffset, byteLength)

const ORIENTATION = 274
const SHORT = 3
const ENTRY_BYTES = 12

/** Nothing in these notes of a camera turns its picture. */
export function isUprightExif(bytes: Uint8Array): boolean {
  if (bytes.length < 8) return false
  const isLittle = startsWith(bytes, 'II')
  if (!isLittle && !startsWith(bytes, 'MM')) return false
  const view = viewOf(bytes)
  const directory = view.getUint32(4, isLittle)
  if (view.getUint16(2, isLittle) !== 42 || directory + 2 > bytes.length) return false
  const first = directory + 2
  // Two bytes of count come first, then 12 for each entry: a directory at 8 with one entry ends at
  // 10 + 12 = 22.
  const end = first + ENTRY_BYTES * view.getUint16(directory, isLittle)
  if (end > bytes.length) return false
  for (let at = first; at < end; at += ENTRY_BYTES) {
    // The first orientation entry decides, and only the value 1 is upright. Notes without such an
    // entry are upright too.
    if (view.getUint16(at, isLittle) !== ORIENTATION) continue
    const isOneShort = view.getUint16(at + 2, isLittle) === SHORT && view.getUint32(at + 4, isLittle) === 1
    return isOneShort && view.getUint16(at + 8, isLittle) === 1
  }
  return true
}

const START_OF_SCAN = 0xda

/** One upright picture in grey or colour, of 8 bits, that is there to its end. */
function isPlainJpeg(bytes: Uint8Array): boolean {
  const view = viewOf(bytes)
  if (view.getUint16(0) !== 0xffd8) return false
  let hasPlainFrame = false
  let at = 2
  while (at + 4 <= bytes.length && bytes[at] === 0xff) {
    // A marker may be preceded by several 0xff bytes as filling.
    while (bytes[at] === 0xff) at += 1
    const marker = bytes[at] ?? 0
    at += 1
    if (at + 2 > bytes.length) return false
    // The size includes its own two bytes, hence the minimum of 2 and the data that starts at `at
    // + 2`.
    const size = view.getUint16(at)
    const end = at + size
    if (size < 2 || end > bytes.length) return false
    const data = bytes.subarray(at + 2, end)
    if (marker === START_OF_SCAN) {
      // Behind the scan header comes compressed data without segment sizes, so the walk stops here
      // and the end marker is sought from the back. It has to lie behind the header.
      const last = bytes.lastIndexOf(0xd9)
      return hasPlainFrame && last >= end && bytes[last - 1] === 0xff
    }
    if (marker === 0xe1 && startsWith(data, 'Exif\0\0') && !isUprightExif(data.subarray(6))) return false
    // Some cameras put a second picture behind the first.
    if (marker === 0xe2 && startsWith(data, 'MPF\0')) return false
    // The first byte holds the bits per colour, the sixth the number of colours: 8 and 3 pass, 8
    // and 4 (a printer's colours) don't.
    if (isFrameMarker(marker)) hasPlainFrame = data.length >= 6 && data[0] === 8 && (data[5] === 1 || data[5] === 3)
    at = end
  }
  return false
}

const PNG_SIGNATURE = '\x89PNG\r\n\x1a\n'
const GREY = 0
const COLOURS = [2, 6]

/** One upright picture without a palette. */
function isPlainPng(bytes: Uint8Array): boolean {
  // The signature takes 8 bytes and the IHDR chunk 4 + 4 + 13 + 4 = 25, so the next chunk starts
  // at 33.
  if (bytes.length < 33 || !startsWith(bytes, PNG_SIGNATURE)) return false
  const view = viewOf(bytes)
  if (view.getUint32(8) !== 13 || !startsWith(bytes.subarray(12), 'IHDR')) return false
  const [depth = 0, colour = 0] = bytes.subarray(24)
  // Grey passes with 2, 4 or 8 bits, the types 2 and 6 with 8 or 16. A palette, type 3, fails at
  // any depth.
  if (colour === GREY ? ![2, 4, 8].includes(depth) : !COLOURS.includes(colour) || ![8, 16].includes(depth)) return false
  let at = 33
  while (at + 12 <= bytes.length) {
    const size = view.getUint32(at)
    const isChunk = (name: string): boolean => startsWith(bytes.subarray(at + 4), name)
    const data = at + 8
    // Length, name and checksum add 12 bytes to the data of a chunk. An `acTL` chunk marks an
    // animated picture.
    if (data + size + 4 > bytes.length || isChunk('acTL')) return false
    if (isChunk('eXIf') && !isUprightExif(bytes.subarray(data, data + size))) return false
    if (isChunk('IEND')) return size === 0
    at = data + size + 4
  }
  return false
}

/** True if the server will see the photo as its author does. Its size isn't looked at here. */
export async function isUploadReadyPhoto(photo: Blob): Promise<boolean> {
  const { type } = photo
  if (type !== 'image/png' && type !== 'image/jpeg' && type !== 'image/jpg') return false
  const bytes = new Uint8Array(await photo.arrayBuffer())
  // The JPEG check reads two bytes at once, which would throw on an empty file.
  if (bytes.length < 4) return false
  return type === 'image/png' ? isPlainPng(bytes) : isPlainJpeg(bytes)
}
